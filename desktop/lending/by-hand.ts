import type { RemoteEntry } from '../ground/saved-places/environments.ts'
import type { Grant, Identity } from './grants/grant.ts'
import type { LendingCore } from './lending-core.ts'
import { LendingFailure } from './loop/lending-request.ts'

/** What the person lets one server use, as Settings show it and save it. */
export interface Chosen {
  readonly folders?: unknown
  readonly terminal?: unknown
  readonly computer?: unknown
}

/** Servers that are neither Clouds nor the person's own: lent only while this computer's own server allows that. */
export function lendingByHand<State>(core: LendingCore, state: (place: string) => State) {
  const { grants, servers, folders } = core

  async function identity(place: RemoteEntry): Promise<Identity> {
    await core.requireAllowed()
    const found = await servers.ofOther(place)
    await core.requireAllowed()
    return found
  }
  const isSame = (one: Pick<Grant, keyof Identity>, other: Identity) =>
    one.sessionId === other.sessionId && one.environmentId === other.environmentId

  return {
    identity,
    /** The server's identity when the person hasn't answered for it yet. */
    async observe(place: RemoteEntry): Promise<Identity | null> {
      const found = await identity(place)
      const record = grants.of(place.id)
      if (record && isSame(record, found)) return null
      core.leave(place)
      return found
    },
    /** The person said no to a server, as it is paired now. */
    decline(place: RemoteEntry, { sessionId, environmentId }: Identity, about: { readonly own?: true } = {}) {
      grants.begin(place.id)
      core.leave(place)
      const nothing = { enabled: false, folders: [], terminal: false, computer: false } as const
      grants.put(place.id, { sessionId, environmentId, ...nothing, ...about })
      core.changed()
    },
    /** Lends what the person chose to the very server that they saw. */
    async save(place: RemoteEntry, input: Chosen, reviewed: Identity, { homeEdits = false } = {}): Promise<State> {
      const still = grants.begin(place.id)
      const found = await identity(place)
      if (!isSame(found, reviewed)) throw new LendingFailure('Server sign-in changed. Review computer access again.')
      const lent = chosenOf(input, await folders.check(input.folders ?? [], { homeEdits }))
      await core.requireAllowed()
      await core.lend(place, { ...found, ...lent }, { still, mayAsk: true })
      return state(place.id)
    },
  }
}

/** Fails when nothing was chosen. */
export function chosenOf(input: Chosen, folders: Awaited<ReturnType<LendingCore['folders']['check']>>) {
  const lent = { folders, terminal: input.terminal === true, computer: input.computer === true }
  if (folders.length === 0 && !lent.terminal && !lent.computer)
    throw new LendingFailure('Choose at least one folder or capability to share')
  return lent
}
