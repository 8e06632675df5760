import type { Session } from '../engine/session.ts'
import type { Source } from './downloads.ts'

interface Loading {
  readonly frame: string
  readonly urls: string[]
  type: string
  /** Where the last answer sent it. */
  next?: string | undefined
}

/** A download begins right after its answer, so the last few are enough. */
const limit = 50

/**
 * Remembers the latest requests for documents, since any of them may become a download. Those that a page makes by a
 * link to save are seen only where requests are paused, and the others' answers only in the network's own reports.
 */
export function createRequestedDocuments() {
  const latest = new Map<string, Loading>()

  function remember(id: string, loading: Loading, url: string) {
    latest.set(id, loading)
    if (latest.size > limit) latest.delete(latest.keys().next().value as string)
    if (loading.urls.at(-1) !== url) loading.urls.push(url)
    return loading
  }

  return {
    follow(session: Session) {
      session.on('Network.requestWillBeSent', ({ requestId, type, request, frameId: frame = '' }) => {
        if (type === 'Document')
          remember(requestId, latest.get(requestId) ?? { frame, urls: [], type: '' }, request.url)
      })
      session.on('Network.responseReceived', ({ requestId, response }) => {
        const loading = latest.get(requestId)
        if (loading) loading.type = response.mimeType
      })
      session.on('Fetch.requestPaused', (paused) => {
        const { requestId, redirectedRequestId = '', frameId: frame, request, responseHeaders = [] } = paused
        if (paused.resourceType !== 'Document') return
        // To another site, the engine goes on with a new request.
        const sentHere = () => [...latest.values()].findLast((one) => one.frame === frame && one.next === request.url)
        const known = latest.get(requestId) ?? latest.get(redirectedRequestId) ?? sentHere()
        const loading = remember(requestId, known ?? { frame, urls: [], type: '' }, request.url)
        if (paused.responseStatusCode === undefined) return
        const header = (wanted: string) => responseHeaders.find(({ name }) => name.toLowerCase() === wanted)?.value
        const location = header('location')
        loading.next = location === undefined ? undefined : URL.parse(location, request.url)?.href
        loading.type = header('content-type')?.replace(/;.*/s, '').trim() ?? ''
      })
    },
    /** The request behind a download that begins, told once. */
    take(frame: string, address: string): Source {
      // Requests leave out the fragment.
      const url = address.replace(/#.*/s, '')
      const found = [...latest].filter(([, one]) => one.frame === frame && one.urls.at(-1) === url)
      for (const [id] of found) latest.delete(id)
      const [longest = [url]] = found.map(([, { urls }]) => urls).sort((a, b) => b.length - a.length)
      return { urls: longest, type: found.find(([, { type }]) => type)?.[1].type ?? '' }
    },
  }
}
