import type { PlaceOnScreen } from './place-on-screen.ts'

/** A computer without saved places. */
export const onlyThisComputer: PlaceOnScreen = {
  remote: () => undefined,
  savedOrigins: () => [],
  showThisComputer() {},
  takesFailure: () => false,
  cancelOpening() {},
}
