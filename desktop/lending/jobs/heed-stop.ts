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

/** Waits for something that changes nothing, until the job is stopped. */
export async function unlessStopped<Found>(signal: AbortSignal, work: Promise<Found>): Promise<Found> {
  const stopped = Promise.withResolvers<never>()
  const stop = () => stopped.reject(new Refusal(STOPPED))
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop)
  try {
    return await Promise.race([stopped.promise, work])
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
