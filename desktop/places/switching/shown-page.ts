import type { AppWindow } from '../../../platform/windows.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'

/** The screen that stands in for My Cloud while it wakes. The local server gives it, but it shows nothing of its folder. */
export const HOME_SCREEN_PATH = '/home'

/** Where a place lets somebody in with a code. */
export const isSignInPage = (address: string): boolean => URL.parse(address)?.pathname === '/pair'

/**
 * Whether the window shows this computer's own pages. Nobody needs a code on their own computer: whatever led them to where
 * one is asked for, the way to this computer leads back to their bots.
 */
export const showsThisComputer = (window: AppWindow | undefined): window is AppWindow =>
  window !== undefined &&
  isLocalSender({ page: window.page }) &&
  URL.parse(window.page.url())?.pathname !== HOME_SCREEN_PATH &&
  !isSignInPage(window.page.url())

/** Whether a server's page asks for a code to sign in there. */
export function asksForCode(window: AppWindow | undefined, origin: string): boolean {
  const address = window?.page.url() ?? ''
  return URL.parse(address)?.origin === origin && isSignInPage(address)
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
