import type { Off } from '../../events.ts'
import type { WindowCatcher } from './catch-windows.ts'
import type { Session } from './session.ts'

/** The engine's one process, started again when it dies. */
export interface Engine {
  /**
   * Starts it without a page, unless it runs. `profile` readies that of its first page and answers its flags, at each
   * start anew.
   */
  start(profile: () => Promise<readonly string[]>): Promise<Session>
  /**
   * Has each engine keep a listening socket of this process open, too. Killed, the app leaves the engine behind for a
   * moment, and nobody else may get the port that it still sends the pages' requests to.
   */
  hold(descriptor: number): void
  /** Opens a page. `flags` name it and its profile. */
  openPage(flags: readonly string[]): Promise<void>
  /** Where its native windows are kept until a page claims them. */
  readonly windows: Pick<WindowCatcher, 'parking' | 'onDialog'>
  /** The engine as a whole; waits while it is being started. */
  root(): Promise<Session>
  /** The running engine's process. */
  pid(): number | undefined
  /** Such as "156.0.8078.159"; empty before its first start. */
  version(): string
  /** Told of the engine now running, if any, and of each later one. */
  onUp(run: (root: Session) => void): Off
  /** Told when it ended by itself. */
  onDown(run: (exit: { code: number | null; signal: string | null }) => void): Off
  /** No page can be shown any more, for this reason. */
  onOff(run: (reason: string) => void): Off
  /** Has another one take its place, with these in its environment. */
  startWith(variables: NodeJS.ProcessEnv): void
  /** Ends it and settles when nothing of it is left. */
  stop(): Promise<void>
}
