import type { ProcessGroups } from './terminal/process-groups.ts'

/** What a job has of the process in which it runs. */
export interface AtWork {
  readonly signal: AbortSignal
  readonly groups: ProcessGroups
  /** Where the person's shell looks for programs. */
  shellPath(): Promise<string | undefined>
}
