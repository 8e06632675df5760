import type { Clock } from '../../ground/clock.ts'
import type { ExecuteSharedOperation, JobGrant, SharedJob, SharedResult } from '../job.ts'
import { sharedComputerError, sharedResult } from '../jobs/shared-result.ts'
import { keepLease } from './lease.ts'

/** This computer's screen, for one call at a time. */
export interface LentScreen {
  /** Fails with a sentence for the bot, as while the person is at the mouse. */
  take(job: SharedJob, signal: AbortSignal): Promise<ScreenHold>
}
interface ScreenHold {
  renew(): Promise<unknown>
  release(): Promise<unknown>
}

export const failed = (text: string): SharedResult => ({ ...sharedResult(text), isError: true })

/** Does one job while its server lets it go on. Never fails: whatever happens is the result. */
export async function doJob({
  job,
  grant,
  renew,
  execute,
  screen,
  signal,
  clock,
}: {
  readonly job: SharedJob
  readonly grant: JobGrant & { readonly computer: boolean }
  /** Nothing when the server didn't answer. */
  renew(signal: AbortSignal): Promise<boolean | undefined>
  readonly execute: ExecuteSharedOperation
  readonly screen: LentScreen | undefined
  /** Lending to this place ends. */
  readonly signal: AbortSignal
  readonly clock: Clock
}): Promise<SharedResult> {
  const withdrawn = new AbortController()
  const stopped = AbortSignal.any([signal, withdrawn.signal])
  const ended = new Promise<void>((done) => stopped.addEventListener('abort', () => done(), { once: true }))
  let hold: ScreenHold | undefined
  let renewing: Promise<unknown> | undefined
  const lease = keepLease({
    clock,
    refused: () => withdrawn.abort(),
    async renew() {
      const goesOn = await renew(stopped)
      if (goesOn && hold)
        renewing ??= hold
          .renew()
          .catch(() => withdrawn.abort())
          .finally(() => {
            renewing = undefined
          })
      return goesOn
    },
  })
  try {
    await Promise.race([lease.granted, ended])
    if (stopped.aborted) return failed('This job was called off before it began')
    if (grant.computer && job.operation.action === 'computer_call') hold = await screen?.take(job, stopped)
    return await execute(grant, job.operation, stopped, signal)
  } catch (error) {
    return sharedComputerError(error)
  } finally {
    lease.end()
    // Released before that, it would be taken once more, for nobody.
    await renewing
    await hold?.release().catch(() => {})
  }
}
