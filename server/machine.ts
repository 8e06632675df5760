import type { AskedEntry, ControlState } from './control.ts'
import type { Role } from './incoming.ts'
import type { Power } from './place/power.ts'

/** A server in the hands of whoever started it. */
interface RunningServer {
  readonly origin: string
  readonly dataDir: string
  /** Changes how it behaves from now on. */
  wish(state: ControlState): void
  /** Everything that it was asked, in order. */
  asked(): readonly AskedEntry[]
  start(): Promise<void>
  /** As if its process were killed: whatever is under way breaks off. */
  stop(): Promise<void>
}

export interface RunningPlace extends RunningServer {
  readonly name: string
  /** Its own id, whatever its address. */
  identity(): string
  /** What its desktop would hear over the private port. */
  answerPrivately(what: unknown): Readonly<Record<string, unknown>>
  openSocks(): Promise<number>
  /** Lets somebody in once, with this code or a new one. A session without `sessionMs` lasts. */
  admit(code?: string, as?: { role?: Role; sessionMs?: number }): string
  /** Signs everybody out there. */
  endSessions(): void
}

/** A Cloud: its machine can sleep. */
export interface Machine extends RunningPlace {
  readonly kind: 'cloud' | 'team'
  /** The addresses of the people whose it is; without them, it is everybody's. */
  readonly of?: readonly string[] | undefined
  power(): Power
  /** From now on it runs nothing, also when it wakes. */
  halt(): void
  /** It runs again as it was. */
  goOn(): void
}
