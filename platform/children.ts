import type { Readable } from 'node:stream'
import type { On } from './events.ts'

/** Starts a program of the app's own, with a private port that nobody else can use. */
export type StartChild = (entry: string, options: ChildOptions) => Child

export interface ChildOptions {
  /** For the system's list of processes. */
  readonly name: string
  /** The child's whole environment. */
  readonly env: Readonly<Record<string, string>>
  readonly args?: readonly string[]
}

export interface Child {
  /** Known from "spawn" on. */
  readonly pid: number | undefined
  readonly output: Readable
  readonly errors: Readable
  /** Structured data, in order. Lost while the child doesn't listen yet; throws when it is gone. */
  post(message: unknown): void
  /** Asks it to end. False when it is gone already. */
  stop(how?: 'at-once'): boolean
  /** Whether it takes the connections to this port of the computer's now. One that has let go of a port never does. */
  listensOn(port: number): boolean
  readonly on: On<{ spawn: undefined; message: unknown; exit: number }>
}
