export interface RemotePlace {
  readonly origin: string
  readonly name: string
  /** Only SSH leads there: its address is one of this computer's own. */
  readonly ssh?: object | undefined
}

/** What the main window asks of the saved places. */
export interface PlaceOnScreen {
  /** The saved place whose pages the window shows; none for this computer. */
  remote(): RemotePlace | undefined
  savedOrigins(): readonly string[]
  /** Shows a box of its own when it fails. */
  showThisComputer(): void
  /** Whether the home window deals with a failed load itself. */
  takesFailure(failure: { url: string; code: number }): boolean
}
