import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * Several programs live in this one process: the app of each computer, over and over. Whatever one of them starts
 * belongs to it, however long it takes, so that it can be killed like a process: from then on nothing that it does has
 * any effect, and nothing that it waits for comes.
 */
export interface Program {
  alive: boolean
  /** How long its computer has slept since it was started. Its own clock and timers stood still meanwhile. */
  slept: number
  /** Told of each change that outlives it, before it happens; it may end the program there. */
  readonly changes: (what: string) => void
  /** How far its computer's clock goes wrong. */
  readonly clockOff?: () => number
  /** Nothing more fits on its computer's disk. */
  readonly diskFull?: () => boolean
  /** Its computer's network. */
  readonly reach: (request: Request) => Promise<Response>
  /** Where it lets others in, if it does. */
  readonly doors?: Map<string, Program['reach']>
}

const zone = new AsyncLocalStorage<Program | undefined>()
/** Which program this is done by; none for the rest of the world. */
export const program = () => zone.getStore()
export const runAs = <Answer>(whose: Program | undefined, run: () => Answer): Answer => zone.run(whose, run)
/** What a dead program meets, where it can't be kept waiting. */
export class Killed extends Error {}
export const never = () => new Promise<never>(() => {})

/** The one place through which programs change what outlives them. False once the program is dead. */
export function mayChange(what: string): boolean {
  const own = program()
  if (own?.alive) own.changes(what)
  return own?.alive !== false
}
