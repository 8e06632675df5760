import type { PlaceOnScreen } from '../../app/main-window/place-on-screen.ts'
import { activeRemote, isRemote } from '../../ground/saved-places/environments.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** Tells the main window whose pages it shows. */
export function createPlaceOnScreen({
  places,
  takesFailure,
  openLocalPage,
}: {
  places: SavedPlaces
  takesFailure: PlaceOnScreen['takesFailure']
  openLocalPage: () => void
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
      places.stayHere()
      openLocalPage()
    },
  }
}
