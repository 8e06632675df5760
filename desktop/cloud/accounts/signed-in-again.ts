import { reasonOf } from '../../ground/steps.ts'
import type { Change, HandOver } from './account-change.ts'

/**
 * Whoever signs in again, for a sign-in that has ended, may come back as somebody else. That is no change that anybody
 * asked for here, and yet they must find nothing of the account before.
 */
export function createSignedInAgain({
  inUse,
  handOver,
  inTurn,
  refresh,
  log,
}: {
  inUse: () => string | undefined
  handOver: Pick<HandOver, 'note' | 'takeAway' | 'forget'>
  inTurn: (work: () => Promise<unknown>) => Promise<unknown>
  refresh: () => Promise<unknown>
  log: (line: string) => void
}) {
  let before: string | undefined
  /** Whom the client has given up since. */
  let givenUp: (Change & { readonly from: string }) | undefined

  async function followed(left: NonNullable<typeof givenUp>, by: string | undefined) {
    const isOther = by !== left.from
    if (isOther) await handOver.takeAway(left)
    await handOver.forget(left.from)
    // Some of the next one's Clouds may have stood at the same addresses.
    if (isOther) await refresh()
  }

  return {
    /** After each state of the client, but for those of a change. */
    follow() {
      const now = inUse()
      if (now === before) return
      if (before) {
        givenUp = { from: before, fate: 'leaves', old: undefined, next: undefined, waiting: [], overtaken: () => false }
        handOver.note(givenUp)
      } else if (givenUp) {
        const left = givenUp
        givenUp = undefined
        inTurn(() => followed(left, now)).catch((error) => log(`accounts: ${reasonOf(error)}`))
      }
      before = now
    },
    /** After a change, which has seen to everything. */
    settle() {
      givenUp = undefined
      before = inUse()
    },
  }
}
