import type { Companion } from './companion/companion.ts'

/**
 * What joins the phone link: the relay, the secure address, the share on the tailnet. The link knows none of them; `wiring/`
 * lists them, and they hear of everything in the order of that list.
 */
export interface LinkPart {
  readonly name: string
  /** What a new companion hears first, if anything. */
  greeting?(): object | undefined
  /** Takes the companion's private messages of the kinds that it owns. True for those. */
  receive?(message: unknown): boolean
  /**
   * The companion runs, until `run.gone`. Once for each run. Whoever has just turned the link on waits until this settles, unless
   * the relay brings phones here sooner.
   */
  started?(run: Run): unknown
  /** The run is over. A companion that didn't end by itself stays until this settles, but not for long. */
  stopped?(): unknown
  /** A code was opened or closed, or a device came, went or may come by other ways. */
  changed?(): unknown
  /** The person turned the link off, and all ways in with it. */
  routesChanged?(): unknown
  /** What pages see of it, beside the companion's own state. */
  shown?(): Readonly<Record<string, unknown>>
}

/** One run of the companion, from when it serves until it ends, however that comes. */
export interface Run extends Pick<Companion, 'pid' | 'socketPath' | 'gone' | 'post'> {
  /** Has phones hear of the secure address at which they reach this run, or of none. Does nothing once the run is over. */
  advertise(address: string | undefined): Promise<void>
}
