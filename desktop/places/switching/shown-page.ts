import type { AppWindow } from '../../../platform/windows.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'

/** The screen that stands in for My Cloud while it wakes. The local server gives it, but it shows nothing of its folder. */
export const HOME_SCREEN_PATH = '/home'

/** Whether the window shows this computer's own pages. */
export const showsThisComputer = (window: AppWindow | undefined): window is AppWindow =>
  window !== undefined &&
  isLocalSender({ page: window.page }) &&
  URL.parse(window.page.url())?.pathname !== HOME_SCREEN_PATH

/**
 * News for this computer's own page. While the window shows another place it is dropped and answers false: the page
 * asks how things stand as it loads.
 */
export function tellThisComputer(window: AppWindow | undefined, channel: string, ...values: unknown[]): boolean {
  if (!showsThisComputer(window)) return false
  window.page.send(channel, ...values)
  return true
}
