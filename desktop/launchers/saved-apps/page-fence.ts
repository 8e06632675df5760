import type { Page } from '../../../platform/pages.ts'
import { appFrameNavigationAllowed } from '../../app/main-window/app-frame-guard.ts'
import type { Log } from '../../ground/log.ts'
import { getLocalOrigin } from '../../pages/senders/local-origin.ts'

const isWeb = (address: string) => /^https?:\/\//i.test(address)

/** Keeps an app's window on the app's own page. What leads to the web opens in the person's browser. */
export function fenceAppPage(
  page: Page,
  { address, openOutside, log }: { address: string; openOutside: (url: string) => void; log: Log },
) {
  const { origin: server } = new URL(address)

  page.opening(({ url }) => {
    if (isWeb(url)) openOutside(url)
    return 'refuse'
  })
  page.guard((navigation) => {
    const { url, frame } = navigation
    const origin = URL.parse(url)?.origin
    // Around a page of the person's own, an app could have them click there without their seeing it.
    if (!frame.main) return appFrameNavigationAllowed(navigation) && origin !== server && origin !== getLocalOrigin()
    if (url === address) return true
    log(`app window: blocked navigation to ${origin ?? 'an invalid address'}`)
    if (isWeb(url) && origin !== server) openOutside(url)
    return false
  })
}
