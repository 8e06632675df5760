/** The client that brings the app's own releases. Its names are those that release feeds and tools know. */
export interface UpdateClient {
  autoDownload: boolean
  autoInstallOnAppQuit: boolean
  logger: { info(text: string): void; warn(text: string): void; error(text: string): void } | null
  checkForUpdates(): Promise<unknown>
  /** The paths of the downloaded files. */
  downloadUpdate(): Promise<string[]>
  quitAndInstall(silent: boolean, reopen: boolean): void
  readonly downloadedUpdateHelper?: { readonly downloadedFileInfo?: { readonly sha512?: string } }
  on(event: UpdateEvent, run: (detail: unknown) => void): void
}

type UpdateEvent =
  | 'checking-for-update'
  | 'update-available'
  | 'update-not-available'
  | 'download-progress'
  | 'update-downloaded'
  | 'error'
