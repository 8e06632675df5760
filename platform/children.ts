import type { Socket } from 'node:net'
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
  /** Where it will listen. */
  readonly port?: KeptPort | undefined
}

/**
 * Keeps a port of this computer for programs of the app's own: once the first of them listens there, no other program can,
 * also while one of them follows another. 0 stands for any port. Nothing where somebody else has it.
 */
export type KeepPort = (wanted: number) => KeptPort | undefined

export interface KeptPort {
  readonly number: number
  /** Its open socket. */
  readonly descriptor: number
  /** Lets others have it. */
  release(): void
}

/**
 * Has the app itself answer at a port of 127.0.0.1, and only this user's own programs. Nothing where somebody else has it.
 */
export type ServePort = (port: number, answer: (caller: Socket) => void) => { close(): void } | undefined

/** Whether a program of another person hears whoever connects to this address and port of this computer. */
export type IsAnothers = (address: string, port: number) => boolean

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
  /** Whether it has used a disk since this was last asked, or waits for one: it is at work, though it may answer nobody. */
  usesDisk(): boolean
  readonly on: On<{ spawn: undefined; message: unknown; exit: number }>
}
