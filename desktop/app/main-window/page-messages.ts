import type { AppWindow } from '../../../platform/windows.ts'
import { webOrigin } from './navigation-fences.ts'
import type { PlaceOnScreen } from './place-on-screen.ts'

/**
 * Sends a value to the page that may have it: this computer's own, or My Cloud's once the bots live there. While
 * another page is on screen the right one is fetched if it may be, and the answer is no: whoever asks keeps the value
 * until then.
 */
export function createSendToPage({ place, localOrigin }: { place: PlaceOnScreen; localOrigin: () => string }) {
  return (window: AppWindow | undefined, channel: string, value: unknown, mayFetch = () => true): boolean => {
    if (!window?.alive() || window.page.loading()) return false
    const cloud = place.cloudHome()
    if (webOrigin(window.page.url()) === (cloud ?? localOrigin())) {
      window.page.send(channel, value)
      return true
    }
    if (!mayFetch()) return false
    if (cloud) place.showCloudHome()
    else if (place.remote()) place.showThisComputer()
    return false
  }
}
