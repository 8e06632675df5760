import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { ComputerSharing } from '../computer-sharing.ts'
import type { LendingBoxes } from '../shown/boxes.ts'

/** What browsers of My Cloud may use here, as Settings show it. */
interface LentBrowsing {
  readonly internet: boolean
  /** Browsers of their own run here. */
  readonly ownBrowsers: boolean
  /** The person's own browser. */
  readonly chrome: boolean
  readonly paused: boolean
}

/** What the person sees and chooses of it. Null while there is no My Cloud that this computer is lent to. */
export function createLentBrowsing({
  sharing,
  boxes,
  myCloud,
  hasBrowsers,
}: {
  readonly sharing: Pick<ComputerSharing, 'cloudState' | 'lendChrome' | 'paused'>
  readonly boxes: Pick<LendingBoxes, 'lendChrome'>
  myCloud(): RemoteEntry | undefined
  readonly hasBrowsers: boolean
}) {
  function view(): LentBrowsing | null {
    const { enabled, internet, chrome } = sharing.cloudState(myCloud())
    return enabled ? { internet, ownBrowsers: internet && hasBrowsers, chrome, paused: sharing.paused() } : null
  }
  return {
    view,
    /** By the switch. Before it turns on, the person is asked. */
    async lendChrome(on: boolean): Promise<LentBrowsing | null> {
      const place = myCloud()
      if (place && (!on || (await boxes.lendChrome(place)))) await sharing.lendChrome(place, on)
      return view()
    },
  }
}
