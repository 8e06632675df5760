import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { type Chosen, chosenOf } from '../by-hand.ts'
import type { Identity } from '../grants/grant.ts'
import type { LendingCore } from '../lending-core.ts'
import { LendingFailure } from '../loop/lending-request.ts'

/** Why a server can't use this computer as one of the person's own, in one word. */
export type OwnRefusal = NonNullable<LendingFailure['why']> | 'unreachable'

/** Servers that are the person's alone. They need nobody's leave but theirs. */
export function lendingToOwn<State>(
  { grants, servers, folders, ...core }: LendingCore,
  state: (place: string) => State,
) {
  return {
    /** Nothing for a server of the person's own. */
    async ownRefusal(place: RemoteEntry): Promise<OwnRefusal | null> {
      try {
        await servers.ofOwn(place)
        return null
      } catch (error) {
        return Object(error).why ?? 'unreachable'
      }
    },
    /** Null once the person answered for the server as it is paired now, and false when it isn't theirs alone. */
    async ownOffer(place: RemoteEntry): Promise<Identity | null | false> {
      const found = await servers.ofOwn(place).catch(() => undefined)
      if (!found) return false
      const record = grants.of(place.id)
      const isLent = record?.enabled === true && record.own === true
      const isAnswered =
        record?.environmentId === found.environmentId && (record.sessionId === found.sessionId || isLent)
      return isAnswered ? null : found
    },
    async lendOwn(place: RemoteEntry, input: Chosen, { homeEdits = false } = {}): Promise<State> {
      const still = grants.begin(place.id)
      if (core.isClosed()) throw new LendingFailure('Lending is unavailable while the app is closing.')
      const found = await servers.ofOwn(place)
      const before = grants.grant(place.id)
      const about = { homeEdits, lent: before?.enabled ? before.folders : [] }
      const lent = chosenOf(input, await folders.check(input.folders ?? [], about))
      try {
        await core.lend(place, { ...found, own: true, ...lent }, { still, mayAsk: true })
      } finally {
        // Where that can't be saved, the server goes on with what it had.
        core.settle(place)
      }
      void core.readScreen()
      return state(place.id)
    },
  }
}
