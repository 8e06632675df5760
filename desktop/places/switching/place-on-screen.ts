import type { PlaceOnScreen } from '../../app/main-window/place-on-screen.ts'
import type { Log } from '../../ground/log.ts'
import { activeRemote, isRemote } from '../../ground/saved-places/environments.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** Tells the main window whose pages it shows. */
export function createPlaceOnScreen({
  places,
  takesFailure,
  openLocalPage,
  log,
}: {
  places: SavedPlaces
  takesFailure: PlaceOnScreen['takesFailure']
  openLocalPage: () => void
  log: Log
}): PlaceOnScreen {
  return {
    takesFailure,
    remote: () => activeRemote(places.current()),
    savedOrigins: () =>
      places
        .current()
        .environments.filter(isRemote)
        .map(({ origin }) => origin),
    showThisComputer() {
      try {
        places.stayHere()
      } catch (error) {
        log(`this computer not saved as the place on screen: ${(error as Error).message}`)
      }
      openLocalPage()
    },
  }
}
