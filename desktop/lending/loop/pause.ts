import type { Clock } from '../../ground/clock.ts'

/** Settles after a time, or when nobody waits for it any more. */
export function pause(clock: Clock, ms: number, signal: AbortSignal): Promise<void> {
  if (ms <= 0 || signal.aborted) return Promise.resolve()
  return new Promise((done) => {
    const callOff = clock.after(ms, end)
    signal.addEventListener('abort', end)
    function end() {
      callOff()
      signal.removeEventListener('abort', end)
      done()
    }
  })
}
