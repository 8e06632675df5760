import type { On } from './events.ts'

/** The client that brings the app's own releases. */
export interface UpdateClient {
  /** The kind of package that the app came as, such as "AppImage" or "deb". */
  readonly packageType: string
  /** Whether what is downloaded is also installed as the person quits. */
  installOnQuit(on: boolean): void
  /** Looks for a newer release once. What it finds, the events tell. */
  checkForUpdates(): Promise<unknown>
  /** Downloads what was found last. Answers the paths of the files. */
  downloadUpdate(): Promise<readonly string[]>
  /** The SHA-512 of the downloaded file in hex, as the makers signed it. */
  downloadedSha512(): string | undefined
  /** Ends the app, puts the release in its place, and starts that. Fails at once where there is none. */
  quitAndInstall(): void
  readonly on: On<UpdateEvents>
}

/** What `Shell.updates` needs of the app. */
export interface UpdateNeeds {
  /** Starts the app again, as the person has it now. */
  readonly restart: () => void
  readonly log: (line: string) => void
}

export interface UpdateEvents {
  'checking-for-update': undefined
  'update-available': { readonly version: string; readonly releaseNotes?: unknown }
  'update-not-available': undefined
  'download-progress': { readonly percent?: number }
  'update-downloaded': { readonly version: string }
  /** It doesn't say what failed. Whoever waits for that may get the same error as its end. */
  error: unknown
}
