import type { AppWindow } from '../../../platform/windows.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'

/** The screen that stands in for My Cloud while it wakes. The local server gives it, but it shows nothing of its folder. */
export const HOME_SCREEN_PATH = '/home'
/**
 * A page that asks for a code to sign in. The person never needs one on their own computer: whatever led them there, the way to
 * this computer leads back to their bots.
 */
const SIGN_IN_PATH = '/pair'

/** Whether the window shows this computer's own pages. */
export const showsThisComputer = (window: AppWindow | undefined): window is AppWindow =>
  window !== undefined &&
  isLocalSender({ page: window.page }) &&
  ![HOME_SCREEN_PATH, SIGN_IN_PATH].includes(URL.parse(window.page.url())?.pathname ?? '')

/** Whether a server's page asks for a code to sign in there. */
export function asksForCode(window: AppWindow | undefined, origin: string): boolean {
  const shown = URL.parse(window?.page.url() ?? '')
  return shown?.origin === origin && shown.pathname === SIGN_IN_PATH
}

/**
 * News for this computer's own page. While the window shows another place it is dropped and answers false: the page
 * asks how things stand as it loads.
 */
export function tellThisComputer(window: AppWindow | undefined, channel: string, ...values: unknown[]): boolean {
  if (!showsThisComputer(window)) return false
  window.page.send(channel, ...values)
  return true
}
