/** What a launch asks of the saved places. */
export interface BootPlaces {
  /** The folder to start on. A place's folder that is gone is never made anew. */
  bootFolder(defaultDir: string): { readonly dataDir: string; readonly missingDir?: string | undefined }
  /** Makes this computer the place on screen, and saves that. */
  stayHere(): void
}

/** The workspace of this computer's own to start on, when the person closed the app there. */
export interface BootWorkspace {
  /** Fails when the folder can't be made ready. */
  folder(): string | undefined
  forget(): void
}
