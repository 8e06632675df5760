import type { Clock } from '../../ground/clock.ts'
import type { LendingProblem } from '../grants/summary.ts'

const NOTICE_AFTER_MS = 10 * 60_000

/** Tells the person once of each trouble that lasts: most are over before anybody needs to know. */
export function createProblemNotes({
  clock,
  tell,
}: {
  readonly clock: Clock
  readonly tell: (problem: LendingProblem) => void
}) {
  /** By what calls off its note. A trouble in other words is a new one. */
  const known = new Map<string, () => void>()

  return {
    /** These are all that there are now. */
    follow(problems: readonly LendingProblem[]) {
      const now = new Map(problems.map((problem) => [JSON.stringify([problem.name, problem.why]), problem]))
      for (const [key, callOff] of known) {
        if (now.has(key)) continue
        callOff()
        known.delete(key)
      }
      for (const [key, problem] of now)
        if (!known.has(key))
          known.set(
            key,
            clock.after(NOTICE_AFTER_MS, () => tell(problem)),
          )
    },
  }
}
