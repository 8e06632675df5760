/** What a launch asks of the saved places. */
export interface BootPlaces {
  /** The folder to start on. A place's folder that is gone is never made anew. */
  bootFolder(defaultDir: string): { readonly dataDir: string; readonly missingDir?: string | undefined }
  /** Makes this computer the place on screen, and saves that. */
  stayHere(): void
}
