/** What a launch asks of the saved places. */
export interface BootPlaces {
  /** Reads the registry; missing or broken, it is this computer alone. */
  read(): void
  /** The folder to start on. A place's folder that is gone is never made anew. */
  bootFolder(defaultDir: string): { readonly dataDir: string; readonly missingDir?: string | undefined }
  /** Makes this computer the place on screen, and saves that. */
  stayHere(): void
}

/** A computer without saved places. */
export const thisComputerAlone: BootPlaces = {
  read() {},
  bootFolder: (defaultDir) => ({ dataDir: defaultDir }),
  stayHere() {},
}
