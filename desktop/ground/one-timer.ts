import type { Clock } from './clock.ts'

/** One timer for all that an area waits for: whatever it is set for takes the place of what it held. */
export function createOneTimer(clock: Clock) {
  let held: { readonly work: () => unknown; readonly at: number; readonly off: () => void } | undefined
  const stop = () => {
    held?.off()
    held = undefined
  }

  return {
    stop,
    set(ms: number, work: () => Promise<unknown>) {
      stop()
      const wait = Math.max(1, ms)
      const off = clock.after(wait, () => {
        held = undefined
        work().catch(() => {})
      })
      held = { work, at: clock.now() + wait, off }
    },
    /** When this work is due; nothing while the timer holds other work. */
    dueAt: (work: () => unknown) => (held?.work === work ? held.at : undefined),
  }
}
