import type { OneHomeJournal } from '../journal.ts'
import type { BackupHome } from '../needs.ts'

/** My Cloud starts nothing while this computer holds its lease. */
export interface Rest {
  /** When its backup was ready: from then on it only waits. */
  readyAt?: number
  /** Asks for the lease again. Answers whether this computer holds it. */
  confirm(): Promise<boolean>
  /** It rested all the time, by all that is known here. */
  unbroken(): boolean
  /** It goes on resting, for as long as the lease lasts. */
  leave(): void
  /** It goes on working. */
  end(how: { readonly forget: boolean }): Promise<void>
}

/** How a try ends before the bots are home. */
export type Stop =
  /** Soon it goes on where it is, with the same backup, and My Cloud rests on. */
  | { readonly soon: number }
  /** My Cloud works on, and later all begins anew. */
  | { readonly later: number; readonly reason?: string; readonly gains?: Partial<OneHomeJournal> }
  /** There is no way home any more. */
  | { readonly over: Partial<OneHomeJournal> | null }

export type Staged = Extract<Awaited<ReturnType<BackupHome['stage']>>, { switches: unknown }>

/** What a try has found out so far. */
export interface Try {
  readonly home: BackupHome
  rest?: Rest | undefined
  staged?: Staged
}
