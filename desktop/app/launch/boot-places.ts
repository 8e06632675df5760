/** What a launch asks of the saved places. */
export interface BootPlaces {
  /** The folder to start on. A place's folder that is gone is never made: the person may only have to plug in a disk. */
  bootFolder(defaultDir: string): Promise<{ readonly dataDir: string; readonly missingDir?: string }>
  /** Makes this computer the place on screen. It is that also where it can't be saved. */
  stayHere(): void
}

/** The workspace of this computer's own to start on, when the person closed the app there. */
export interface BootWorkspace {
  /** Fails when the folder can't be made ready. */
  folder(): string | undefined
  forget(): void
}
