import type { On } from './events.ts'
import type { GoneReason, Page } from './pages.ts'
import type { AppWindow } from './windows.ts'

export type Folder =
  | 'home'
  | 'data'
  /** What the engine keeps of sites' answers. */
  | 'caches'
  | 'logs'
  | 'documents'
  | 'downloads'
  | 'desktop'
  | 'temp'
  | 'app'
  | 'resources'

export interface Facts {
  /** False only in a development run. */
  readonly packaged: boolean
  readonly name: string
  readonly version: string
}

/** One run of the app, from its arguments to its last moment. */
export interface Life {
  readonly facts: Facts
  /** The arguments after the program. Take one-shot links out, and a restart with this list won't repeat them. */
  readonly args: string[]
  folder(name: Folder): string
  /** The person's language tag, such as "en-GB"; empty before the app is ready. */
  locale(): string
  /** The version of the engine that draws the pages; empty before the app is ready. */
  engineVersion(): string
  /** Switches for the engine. They count only before the app is ready. */
  readonly switches: {
    has(name: string): boolean
    /** The switch's value, or "" when it is absent or has none. */
    read(name: string): string
    set(name: string, value?: string): void
  }
  /**
   * Takes the one place this user has for a running app. A refused start's arguments reach the holder; one that runs on
   * another screen, as in a session from afar, gives way to a start that wants to be seen.
   */
  lock(start: { readonly hidden: boolean }): Promise<boolean>
  /** Settles once windows can be made, never before the caller's module has loaded. */
  ready(): Promise<void>
  /** Asks to quit: every call raises "quit", and what nobody holds back goes through. */
  quit(): void
  /** Ends the process at once; nobody is asked. */
  exit(code: number): void
  /**
   * Starts the app again with these arguments once this process has ended. Where the desktop can, the window in front stays
   * to be seen until the new start has one to show.
   */
  restart(args: readonly string[]): void
  /** Makes the app the one that opens links such as `name://…`. */
  claimScheme(name: string): boolean
  readonly on: On<LifeEvents>
}

export interface LifeEvents {
  /** A start that the lock refused: its whole command line, the program first. */
  'second-start': readonly string[]
  /** A link handed over by the system (macOS; elsewhere links come as arguments). */
  link: { readonly url: string; take(): void }
  /** The dock icon was clicked (macOS). */
  activate: undefined
  /** Raised at every request to quit, also while an earlier one is held back. */
  quit: { hold(): void }
  /** The windows are closed and the process is about to end: only synchronous work counts here. */
  'last-stage': undefined
  /** The last window has closed. With a listener, the app decides whether to quit; without one it quits. Silent while it quits. */
  'no-windows': undefined
  /** A window was made; it has not been shown yet. */
  window: AppWindow
  focus: AppWindow
  'page-gone': { readonly page: Page; readonly reason: GoneReason; readonly exitCode: number }
  'helper-gone': { readonly kind: string; readonly reason: GoneReason; readonly exitCode: number }
}
