import type { Look, Move } from './move.ts'

/** Whoever hasn't used this computer for so long isn't in another workspace either. */
export const ABSENT_MS = 300_000

/** How long ago somebody typed or clicked, in the window or anywhere. One that lies ahead comes from a wrong clock. */
export function sinceInput({ needs, clock }: Pick<Move, 'needs' | 'clock'>): number {
  const inWindow = clock.now() - needs.lastInput()
  return Math.min(inWindow < 0 ? Number.POSITIVE_INFINITY : inWindow, needs.idle() ?? Number.POSITIVE_INFINITY)
}

/** Whether this computer's own copy runs. Another workspace gives way to it once nobody has used that for so long. */
export async function ownCopyRuns(move: Move, { cloud }: Look, unusedMs = ABSENT_MS): Promise<boolean> {
  const { needs, journal } = move
  if (cloud?.ready && !needs.ownCopy() && sinceInput(move) >= unusedMs)
    await needs.ownCopyBack?.({ comingHome: journal.read()?.phase === 'keeping' })
  return needs.ownCopy()
}
