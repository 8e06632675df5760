import type { Navigation, Page } from '../../platform/pages.ts'
import type { Log } from '../launch/launch-log.ts'
import type { PlaceOnScreen } from './place-on-screen.ts'

/** The origin that two addresses must share; none for what has no server behind it. */
export function webOrigin(address: string): string | undefined {
  const origin = URL.parse(address)?.origin
  return origin === 'null' ? undefined : origin
}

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
    log,
  }: {
    place: PlaceOnScreen
    localOrigin: () => string
    frameAllowed: (navigation: Navigation) => boolean
    log: Log
  },
) {
  return page.guard((navigation) => {
    if (!navigation.frame.main && !navigation.redirect) return frameGuard(navigation)
    const target = webOrigin(navigation.url)
    if (target && target === (place.remote()?.origin ?? localOrigin())) return true
    log(`blocked navigation to ${target ?? 'an invalid address'}`)
    return false
  })

  function frameGuard(navigation: Navigation): boolean {
    if (!frameAllowed(navigation)) return false
    const target = webOrigin(navigation.url)
    const shown = webOrigin(page.url())
    if (!target || !shown || target === shown) return true
    if (target !== localOrigin() && !place.savedOrigins().includes(target)) return true
    log(`blocked subframe navigation to ${withoutSecrets(navigation.url)}`)
    return false
  }
}

/** Codes travel in queries, fragments and credentials. */
function withoutSecrets(address: string): string {
  const { origin, pathname } = new URL(address)
  return origin + pathname
}
