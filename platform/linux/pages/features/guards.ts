import type { Protocol } from 'devtools-protocol'
import type { Off } from '../../../events.ts'
import type { Frame, Navigation, Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { EnginePage } from '../engine-page.ts'
import { runInOwnWorld } from './own-world.ts'

type Guard = Parameters<Page['guard']>[0]
type Hop = Pick<Protocol.Fetch.RequestPausedEvent, 'requestId' | 'frameId' | 'redirectedRequestId'> & {
  readonly url: string
}

interface Wish {
  /** Without what its document may still change: see `bare`. */
  readonly url: string
  readonly initiator?: Frame
  readonly redirect?: boolean
  /** Whether the engine has taken it up. What begins without a new wish isn't the page's doing. */
  readonly begun?: boolean
}

/** The engine loads no address with more letters. */
const longest = 2 ** 21

/** Addresses whose documents the engine asks somebody for; it makes all others up itself. */
const requested = /^(https?|file|chrome):/i

/**
 * What the guards of a page say to each navigation.
 *
 * Requests wait for their answer, so nothing slips by them. Addresses that make none (blank pages, blobs, data, links
 * to other apps) are held by the document that is to leave, before anything begins. The engine keeps that from a
 * document without an origin, from a frame's first one, and when another site's document asks. Then the load that has
 * just begun is stopped. That takes a millisecond or two, so it can come too late, and it stops whatever else the page is
 * loading. Blank pages aren't even asked about in that case, since most frames begin with one.
 */
export function createGuards(page: EnginePage) {
  const guards = new Set<Guard>()
  const homes = new Map<string, Session>()
  /** What the page last asked for, by frame. A request in the main frame without it is the app's own. */
  const wishes = new Map<string, Wish>()
  /** The navigations under way, by frame. A document asked for without one is to be saved. */
  const begun = new Map<string, string>()
  const saved = new Set<string>()
  /** What a held document was last let go to, by frame. It may stay all the same, again and again. */
  const cleared = new Map<string, string>()

  return {
    add(guard: Guard): Off {
      const own: Guard = (navigation) => guard(navigation)
      guards.add(own)
      return () => void guards.delete(own)
    },
    refuses({ frameId, url, redirectedRequestId }: Hop): boolean {
      const wish = wishes.get(frameId)
      const isWish = wish?.url === bare(url)
      const redirect = redirectedRequestId !== undefined || wish?.redirect === true
      const frame = page.frame(frameId)
      if (!redirect && frame?.main && !isWish) return false
      // Once it has begun, the same address is a wish no more, while its redirects still have the same initiator.
      if (wish) wishes.set(frameId, { ...wish, url: '' })
      // A frame can ask before anybody listens to it. An older wish says nothing of who asked.
      return refuses(frame, url, redirect, redirect || isWish ? wish?.initiator : undefined)
    },
    /** Whether a link asked to save this document. It stays one as long as it is redirected within its site. */
    isDownload({ requestId, frameId, url, redirectedRequestId }: Hop) {
      const is = redirectedRequestId
        ? saved.delete(redirectedRequestId)
        : begun.get(frameId) !== bare(url) && wishes.get(frameId)?.url !== bare(url)
      if (is) saved.add(requestId)
      return is
    },
    /** Where a server sends a document: to another site, the engine makes a navigation of a download. */
    ledAway(frameId: string, url: string) {
      const initiator = page.frame(frameId)
      wishes.set(frameId, { url: bare(url), redirect: true, ...(initiator && { initiator }) })
    },
    /** Learns who navigates what. */
    follow(session: Session, kind: 'page' | 'frame') {
      // A new body has frames of its own.
      if (kind === 'page') for (const known of [homes, wishes, begun, saved, cleared]) known.clear()
      session.on('Page.frameNavigated', ({ frame }) => void homes.set(frame.id, session))
      session.on('Page.frameDetached', ({ frameId, reason }) => {
        if (reason !== 'remove') return
        homes.delete(frameId)
        wishes.delete(frameId)
        begun.delete(frameId)
        cleared.delete(frameId)
      })
      session.on('Page.frameRequestedNavigation', ({ frameId, url, reason, disposition }) => {
        if (disposition !== 'currentTab') return
        const frame = page.frame(frameId)
        const initiator = reason === 'initialFrameNavigation' ? frame?.parent() : asker(frameId, session)
        wishes.set(frameId, { url: bare(url), ...(initiator && { initiator }) })
        const isCleared = cleared.get(frameId) === url && cleared.delete(frameId)
        if (isCleared || requested.test(url) || /^(about|javascript):/i.test(url)) return
        if (refuses(frame, url, false, initiator)) session.send('Page.stopLoading')
      })
      session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
        const wish = wishes.get(frameId)
        const frame = page.frame(frameId)
        // Back and forth go the person and the page itself; an earlier wish has nothing to do with that.
        const isBack = navigationType === 'historyDifferentDocument' && frame
        const isWish = wish?.url === bare(url) && !wish.begun
        // A link in the engine's own viewer of documents takes the whole page along, and nobody is told who asked.
        const isNobodys = navigationType === 'differentDocument' && frame?.main && !page.isAsked(url)
        if (isBack) wishes.set(frameId, { url: bare(url), initiator: frame, begun: true })
        else if (isWish) wishes.set(frameId, { ...wish, url: bare(url), begun: true })
        else if (isNobodys) wishes.set(frameId, { url: bare(url), begun: true })
        else wishes.delete(frameId)
        begun.set(frameId, bare(url))
      })
    },
    /** Has documents ask before they leave for an address that makes no request. */
    holdDocuments(session: Session) {
      // What a site's own worker answers is never requested, so where there is one, pages do without.
      const off = session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
        if (registrations.every(({ isDeleted }) => isDeleted)) return
        off()
        session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
        session.send('Network.setBypassServiceWorker', { bypass: true })
      })
      session.send('ServiceWorker.enable')
      runInOwnWorld(session, 'leaving', leaving, (message, from) => {
        const url = String(message)
        const frame = page.frame(from.frame)
        if (refuses(frame, url, false, frame)) return
        cleared.set(from.frame, url)
        const expression = `leaveFor(${JSON.stringify(url)})`
        session.send('Runtime.evaluate', { uniqueContextId: from.id, expression })
      })
    },
  }

  function refuses(frame: Frame | undefined, url: string, redirect: boolean, initiator: Frame | undefined) {
    if (!guards.size) return false
    if (!frame) return true
    const navigation: Navigation = { url, frame, redirect, ...(initiator && { initiator }) }
    return ![...guards].every((allows) => allows(navigation))
  }

  /** The engine tells of a wish where it was had: in the session of the frame that had it. */
  function asker(frameId: string, session: Session): Frame | undefined {
    if (homes.get(frameId) === session) return page.frame(frameId)
    const there = [...homes].filter(([, home]) => home === session).map(([id]) => page.frame(id))
    for (let above = page.frame(frameId)?.parent(); above; above = above.parent())
      if (there.includes(above)) return above
    return there[0]
  }
}

/** A document can have the engine ask by https for what it leads to by http. */
const bare = (url: string) => url.replace(/#.*/s, '').replace(/^http:/i, 'https:')

const leaving = /* js */ `
let allowed
globalThis.leaveFor = (url) => {
  allowed = url
  location.href = url
}
navigation.addEventListener('navigate', (event) => {
  const { url } = event.destination
  if (event.downloadRequest !== null || ${requested}.test(url) || event.hashChange || url === allowed) return
  event.preventDefault()
  if (url.length <= ${longest}) tell(url)
})`
