import type { LentPrograms } from './programs/lent-programs.ts'
import type { ProcessGroups } from './terminal/process-groups.ts'

/** What a job has of the process in which it runs. */
export interface AtWork {
  readonly signal: AbortSignal
  readonly groups: ProcessGroups
  /** What stays from one job to the next. */
  readonly programs: LentPrograms
  /** Where the person's shell looks for programs. */
  shellPath(): Promise<string | undefined>
}
