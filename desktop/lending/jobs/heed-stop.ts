import { setImmediate as nextTurn } from 'node:timers/promises'
import { Refusal, STOPPED } from './refusal.ts'

/**
 * Fails if the job was stopped. While this process looks at a disk it hears nothing, and what came meanwhile is only read in
 * the turn after this one.
 */
export async function heedStop(signal: AbortSignal): Promise<void> {
  await nextTurn()
  await nextTurn()
  if (signal.aborted) throw new Refusal(STOPPED)
}
