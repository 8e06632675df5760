import type { Frame, LoadFailure, Navigation, Page } from '../../../platform/pages.ts'
import type { Log } from '../../ground/log.ts'
import { webOrigin } from '../../ground/web-origin.ts'
import type { PlaceOnScreen } from './place-on-screen.ts'

/**
 * So many further sites may a place's pages show in frames within an hour: more than anybody reads. The engine keeps up to
 * 10 MB for each of them and has no limit for all: with thousands, which can all be one server's, a page would fill the disk.
 */
const [MOST_SITES, HOUR_MS] = [200, 3_600_000]

/**
 * Keeps the window on its place's pages: only the app itself moves it elsewhere. Frames may show other sites, but
 * never this computer's page or a saved place's, which the person would take for the window's own.
 */
export function fenceNavigation(
  page: Page,
  {
    place,
    localOrigin,
    frameAllowed,
    failed,
    now = () => performance.now(),
    log,
  }: {
    place: PlaceOnScreen
    localOrigin: () => string
    frameAllowed: (navigation: Navigation) => boolean
    /** Told when the place's own address leads the window elsewhere, which no load reports as its failure. */
    failed: (failure: LoadFailure) => void
    now?: () => number
    log: Log
  },
) {
  /** Sites that frames have shown, by the place around them, and when each came first. */
  const sitesIn = new Map<string, Map<string, number>>()
  return page.guard((navigation) => {
    const { url, frame, redirect, initiator } = navigation
    if (!frame.main && !redirect) return frameGuard(navigation)
    const target = webOrigin(url)
    const allowed = place.remote()?.origin ?? localOrigin()
    const isLed = redirect && !initiator
    // The page that the person is leaving doesn't choose what opens in its stead.
    const mayAsk = isLed || (webOrigin(page.url()) === target && !isGuest(initiator))
    if (target && target === allowed && mayAsk) return true
    log(`blocked navigation to ${target ?? 'an invalid address'}`)
    // A network that wants a sign-in first leads every place's first load elsewhere.
    const isLedAway = redirect && frame.main && !initiator && webOrigin(page.url()) !== allowed
    if (isLedAway) failed({ url: allowed, code: -311, text: 'ERR_UNSAFE_REDIRECT', main: true })
    return false
  })

  /**
   * A site or a PDF file that this computer's page shows could have that say the person is signed out here. Nobody is told who
   * asks for what a link in such a file leads to.
   */
  function isGuest(frame: Frame | undefined): boolean {
    return webOrigin(page.url()) === localOrigin() && !frame?.main && frame?.origin() !== localOrigin()
  }

  function frameGuard(navigation: Navigation): boolean {
    if (!frameAllowed(navigation)) return false
    const target = webOrigin(navigation.url)
    const shown = webOrigin(page.url())
    if (!target || !shown || target === shown) return true
    if (target !== localOrigin() && !place.savedOrigins().includes(target)) return hasRoomFor(target, shown)
    log(`blocked subframe navigation to ${withoutSecrets(navigation.url)}`)
    return false
  }

  function hasRoomFor(site: string, shown: string): boolean {
    const sites = sitesIn.get(shown) ?? new Map<string, number>()
    sitesIn.set(shown, sites)
    if (sites.has(site)) return true
    const since = now() - HOUR_MS
    if ([...sites.values()].filter((at) => at > since).length >= MOST_SITES) return false
    sites.set(site, now())
    return true
  }
}

/** Codes travel in queries, fragments and credentials. */
function withoutSecrets(address: string): string {
  const { origin, pathname } = new URL(address)
  return origin + pathname
}
