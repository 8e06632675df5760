import type { Clock } from '../../ground/clock.ts'

const EVERY_MS = 1_000
/** On the way through a tunnel nothing answers for a while, and the command goes on. */
const SILENCE_MS = 10_000

/** Asks every second whether a job may go on. A no ends it at once, silence after a while. */
export function keepLease({
  renew,
  refused,
  clock,
}: {
  /** Nothing when there was no answer. */
  renew(): Promise<boolean | undefined>
  refused(): void
  readonly clock: Clock
}) {
  const granted = Promise.withResolvers<void>()
  let heardAt = clock.now()
  let isOver = false
  let callOff = () => {}

  async function ask() {
    const goesOn = await renew()
    if (isOver) return
    if (goesOn) {
      heardAt = clock.now()
      granted.resolve()
    } else if (goesOn === false || clock.now() - heardAt >= SILENCE_MS) return refused()
    callOff = clock.after(EVERY_MS, ask)
  }
  void ask()

  return {
    /** Settles with the first yes. Nothing of the job may begin before. */
    granted: granted.promise,
    end() {
      isOver = true
      callOff()
    },
  }
}
