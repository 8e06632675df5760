import type { RunMenuAction } from './menu-action.ts'

/** What the menus ask of the saved places. */
export interface PlaceActions {
  switchTo(id: string): unknown
  forget(id: string): unknown
  /** Opens the settings where another computer is connected. */
  connectAnother(): unknown
}

/** The same as items of a menu run them. */
export const placeItemActions = (places: PlaceActions, run: RunMenuAction) => ({
  onSwitch: (id: string) => void run(() => places.switchTo(id)),
  onForget: (id: string) => void run(() => places.forget(id)),
  onConnect: () => void run(() => places.connectAnother()),
})
