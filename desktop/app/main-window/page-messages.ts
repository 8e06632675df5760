import type { AppWindow } from '../../../platform/windows.ts'

/**
 * Sends a value to a page of the person's home. While another page is on screen the window is taken there if it may be,
 * and the answer is no: whoever asks keeps the value until then.
 */
export const createSendToPage =
  ({ isHome, openHome }: { isHome: (url: string) => boolean; openHome: () => void }) =>
  (window: AppWindow | undefined, channel: string, value: unknown, mayOpen = () => true): boolean => {
    if (!window?.alive() || window.page.loading()) return false
    if (isHome(window.page.url())) {
      window.page.send(channel, value)
      return true
    }
    if (mayOpen()) openHome()
    return false
  }
