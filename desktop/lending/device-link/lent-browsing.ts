import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { ComputerSharing } from '../computer-sharing.ts'
import type { SharedFolder } from '../job.ts'
import type { LendingBoxes } from '../shown/boxes.ts'

/** What My Cloud may use here, as Settings show it. */
interface LentBrowsing {
  readonly folders: readonly Pick<SharedFolder, 'name' | 'path' | 'write' | 'home'>[]
  readonly commands: boolean
  /** Apps and screen. */
  readonly screen: boolean
  readonly internet: boolean
  /** Browsers of their own run here. */
  readonly ownBrowsers: boolean
  /** The person's own browser. */
  readonly chrome: boolean
  readonly paused: boolean
}

/** What the person sees and chooses of it. Null while there is no My Cloud that this computer is lent to, or would be. */
export function createLentBrowsing({
  sharing,
  boxes,
  lendTerminal,
  myCloud,
  hasBrowsers,
}: {
  readonly sharing: Pick<ComputerSharing, 'cloudState' | 'lendChrome' | 'lendsTerminal' | 'paused'>
  readonly boxes: Pick<LendingBoxes, 'lendChrome'>
  /** Asks the person before it turns on. */
  lendTerminal(on: boolean): Promise<unknown>
  myCloud(): RemoteEntry | undefined
  readonly hasBrowsers: boolean
}) {
  function view(): LentBrowsing | null {
    const place = myCloud()
    const { enabled, folders, screen, internet, chrome } = sharing.cloudState(place)
    // During a pause, nothing is lent to one that has only just come.
    if (!place || (!enabled && !sharing.paused())) return null
    return {
      folders: folders.map(({ name, path, write, home }) => ({ name, path, write, ...(home && { home }) })),
      commands: sharing.lendsTerminal(place),
      ...{ screen, internet, ownBrowsers: internet && hasBrowsers, chrome, paused: sharing.paused() },
    }
  }
  return {
    view,
    /** By the switch: for all Clouds of the person, as in the tray. */
    async lendCommands(on: boolean): Promise<LentBrowsing | null> {
      await lendTerminal(on)
      return view()
    },
    /** By the switch. Before it turns on, the person is asked. */
    async lendChrome(on: boolean): Promise<LentBrowsing | null> {
      const place = myCloud()
      if (place && (!on || (await boxes.lendChrome(place)))) await sharing.lendChrome(place, on)
      return view()
    },
  }
}
