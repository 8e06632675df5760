import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../engine/session.ts'
import { ownWorld } from './own-world.ts'

/**
 * Downloads that the app asks a page for. The page follows a link that nobody sees, so its cookies and referrer go
 * along. A server that would rather have its answer shown is overruled, since that would leave the page.
 */
export function createDownloads() {
  const wanted = new Set<string>()
  const begun = new Set<string>()
  return {
    async start(session: Session, url: string) {
      const address = URL.parse(url)?.href.replace(/#.*/s, '') ?? ''
      if (/^https?:/.test(address)) wanted.add(address)
      const { frameTree } = await session.send('Page.getFrameTree')
      const world = { frameId: frameTree.frame.id, worldName: ownWorld }
      const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
      const expression = `Object.assign(document.createElement('a'), { href: ${JSON.stringify(url)}, download: '' }).click()`
      await session.send('Runtime.evaluate', { contextId, expression, userGesture: true })
    },
    /** Whether this request is one of them. */
    owns({ requestId, redirectedRequestId = '', request }: Protocol.Fetch.RequestPausedEvent) {
      const goesOn = begun.delete(redirectedRequestId)
      const isWanted = wanted.delete(request.url)
      if (goesOn || isWanted) begun.add(requestId)
      return goesOn || isWanted
    },
    /** Sees to it that the answer is saved and not shown. False when it isn't one of ours. */
    answered(session: Session, answer: Protocol.Fetch.RequestPausedEvent, leadsTo: string | undefined) {
      const { requestId, responseStatusCode: responseCode = 0, responseHeaders = [] } = answer
      if (!begun.has(requestId)) return false
      if (leadsTo) {
        // To another site, the engine goes on with a new request.
        wanted.add(leadsTo)
        session.send('Fetch.continueResponse', { requestId })
        return true
      }
      begun.delete(requestId)
      if (responseCode < 200 || responseCode >= 300) {
        session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        return true
      }
      const isPlace = ({ name }: Protocol.Fetch.HeaderEntry) => name.toLowerCase() === 'content-disposition'
      const value = responseHeaders.find(isPlace)?.value.replace(/^[^;]*/, 'attachment') ?? 'attachment'
      session.send('Fetch.continueResponse', {
        requestId,
        responseCode,
        responseHeaders: [
          ...responseHeaders.filter((header) => !isPlace(header)),
          { name: 'Content-Disposition', value },
        ],
      })
      return true
    },
  }
}
