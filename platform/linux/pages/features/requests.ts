import type { Protocol } from 'devtools-protocol'
import type { Page } from '../../../pages.ts'
import type { Engine } from '../../engine/engine.ts'
import type { Session } from '../../engine/session.ts'
import type { EnginePage } from '../engine-page.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { createDownloads } from './download.ts'
import { createEachSession } from './each-session.ts'
import { createGuards } from './guards.ts'
import { createKeptFrom } from './kept-from.ts'
import { createKeyboardRule } from './keyboard-rule.ts'
import { createLastGate } from './last-gate.ts'
import { createPlainRequests } from './plain-requests.ts'

/** The engine would ask the server for one. */
const withoutIcon = Buffer.from('<link rel="icon" href="data:,">').toString('base64')

/** The app's own proxy, at which the engine signs in once for each profile. */
export interface OwnProxy {
  /** A path at which nobody is asked: every address has an empty document there. */
  readonly emptyPage: string
  /** The requests that it may ask a password for. */
  signInPattern(): Protocol.Fetch.RequestPattern
  /** Undefined for challenges that aren't its own: those go on as if nobody had asked. */
  proxySignIn(
    page: EnginePage,
    challenge: Protocol.Fetch.AuthChallenge,
  ): Protocol.Fetch.AuthChallengeResponse | undefined
}

/**
 * Holds the requests for documents while the app decides about them. The engine lets only one owner do so in a
 * session, so whatever needs it is answered here: guards, downloads and the proxy's sign-in.
 */
export function requests({
  engine,
  proxy,
  awaited,
  allowPlain = async () => {},
}: {
  engine: Engine
  proxy?: OwnProxy
  /** What a request that may go must still wait for. */
  awaited?: (page: EnginePage, url: string) => Promise<unknown> | undefined
  /** Has the engine ask a host without encryption again, whatever a server there said. */
  allowPlain?: (page: EnginePage, host: string) => Promise<void>
}) {
  const lastGate = createLastGate({ engine })
  return (host: FeatureHost): Feature<Pick<Page, 'guard' | 'download' | 'keepFrom'>> => {
    const { page, events, living } = host
    const guards = createGuards(page)
    lastGate.add(host, (paused) => !guards.refuses({ ...paused, url: paused.request.url }))
    const downloads = createDownloads()
    const kept = createKeptFrom({ engine })
    events.on('destroyed', () => kept.keepFrom(undefined))
    const plain = createPlainRequests(page)
    const keyboard = createKeyboardRule()
    /** Frames whose document is loaded again. */
    const reloading = new Set<string>()
    const held = createEachSession((session) => {
      session.on('Fetch.requestPaused', (paused) => decide(session, paused))
      session.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
        const authChallengeResponse = proxy?.proxySignIn(page, authChallenge) ?? { response: 'Default' }
        session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse })
      })
      const pattern: Protocol.Fetch.RequestPattern = { resourceType: 'Document' }
      session.send('Fetch.enable', {
        patterns: proxy ? [pattern, proxy.signInPattern()] : [pattern],
        handleAuthRequests: proxy !== undefined,
      })
    })
    const documents = createEachSession(guards.holdDocuments)
    if (proxy) held.want()

    return {
      operations: {
        guard(allows) {
          living()
          held.want()
          documents.want()
          return guards.add(allows)
        },
        download(url) {
          living()
          held.want()
          page
            .session()
            .then((session) => downloads.start(session, url))
            .catch(() => {})
        },
        keepFrom(origin) {
          living()
          held.want()
          kept.keepFrom(origin)
        },
      },
      prepare(session, kind) {
        guards.follow(session, kind)
        session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
          if (navigationType.startsWith('reload')) reloading.add(frameId)
          else reloading.delete(frameId)
        })
        lastGate.follow(session)
        kept.follow(session, kind)
        held.add(session)
        documents.add(session)
      },
    }

    function decide(session: Session, paused: Protocol.Fetch.RequestPausedEvent) {
      const { requestId, frameId, redirectedRequestId, request, resourceType } = paused
      if (paused.responseStatusCode !== undefined || paused.responseErrorReason) return answered(session, paused)
      if (resourceType !== 'Document') return void session.send('Fetch.continueRequest', { requestId })
      if (kept.isFrom(request.url))
        return void session.send('Fetch.failRequest', { requestId, errorReason: 'InternetDisconnected' })
      const letThrough = async (interceptResponse: boolean) => {
        const wait = awaited?.(page, request.url)
        if (wait) await wait
        if (!redirectedRequestId && page.frame(frameId)?.main) events.emit('asked', { url: request.url })
        lastGate.letThrough(paused, session.send('Fetch.continueRequest', { requestId, interceptResponse }))
      }
      if (downloads.owns(paused)) return void letThrough(true)
      const meant = plain.meant(paused)
      if (meant) return void leadBack(session, requestId, meant)
      // Told to reload, the engine sends a form again without a question: an order would be placed twice.
      if (request.method === 'POST' && reloading.delete(frameId)) return redirect(session, requestId, 303, request.url)
      const hop = { requestId, frameId, redirectedRequestId, url: request.url }
      const isDownload = guards.isDownload(hop)
      // The engine can tell one address in two ways, such as with and without a port. So a frame's document can look like a
      // download, and would go anywhere.
      const isFree = isDownload && (redirectedRequestId !== undefined || page.frame(frameId)?.main)
      let refused = true
      try {
        // The engine takes hosts that no server can have, such as "a%20b". Nothing here could read the address.
        refused = (!isFree && guards.refuses(hop)) || !URL.canParse(request.url)
      } finally {
        if (refused) session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        else if (proxy && request.url.endsWith(proxy.emptyPage)) showNothing(session, requestId)
        else {
          const isOwn = !isDownload && page.frame(frameId)?.main === true
          if (isOwn) keyboard.expect(paused)
          letThrough(isDownload || isOwn)
        }
      }
    }

    function showNothing(session: Session, requestId: string) {
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html' }]
      session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: withoutIcon })
    }

    async function leadBack(session: Session, requestId: string, url: string) {
      await allowPlain(page, new URL(url).hostname).catch(() => {})
      redirect(session, requestId, 307, url)
    }

    function redirect(session: Session, requestId: string, responseCode: number, url: string) {
      const responseHeaders = [{ name: 'Location', value: url }]
      session.send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders })
    }

    function answered(session: Session, answer: Protocol.Fetch.RequestPausedEvent) {
      const { requestId, frameId } = answer
      const leadsTo = redirectOf(answer)
      if (downloads.answered(session, answer, leadsTo) || keyboard.answered(session, answer, leadsTo)) return
      if (leadsTo) guards.ledAway(frameId, leadsTo)
      session.send('Fetch.continueResponse', { requestId })
    }
  }
}

function redirectOf({ request, responseStatusCode = 0, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent) {
  if (responseStatusCode < 300 || responseStatusCode >= 400) return
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value
  return location === undefined ? undefined : URL.parse(location, request.url)?.href.replace(/#.*/s, '')
}
