import type { On } from './events.ts'

/** The client that brings the app's own releases. */
export interface UpdateClient {
  /** The kind of package that the app came as, such as "AppImage" or "deb". */
  readonly packageType: string
  /** The address of the app as one file, for whoever can't install packages of that kind. */
  readonly portable: string
  /** The program that asks for the person's password, and then runs a command as the system's own. */
  readonly pkexec: string
  /** Whether what is downloaded is also installed as the person quits. */
  installOnQuit(on: boolean): void
  /** Looks for a newer release once. What it finds, the events tell. */
  checkForUpdates(): Promise<unknown>
  /** Downloads what was found last. */
  downloadUpdate(): Promise<unknown>
  /** The file of that, and its SHA-512 in hex, as the makers signed it. */
  downloaded(): { readonly path: string; readonly sha512: string } | undefined
  /** Ends the app, puts the release in its place, and starts that. Fails at once where it can't. */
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
