import { succeeds } from '../../ground/steps.ts'
import { retryDelay, unreadableRecord } from '../../this-computer/credentials/encrypted-record.ts'
import type { GrantStore, PortalCore, Turn } from './portal-core.ts'
import type { PortalState } from './portal-state.ts'
import { identityOf, readGrant } from './saved-grant.ts'

/** The saved sign-in at launch: read until it opens, and removed only if it never can. */
export function createRestoring(
  core: PortalCore,
  { store, refresh }: { store: GrantStore; refresh: () => Promise<PortalState> },
) {
  const restored = Promise.withResolvers<void>()

  /** Reads it now, or joins whoever does. */
  function start(): Promise<PortalState> {
    const signIn = core.signIn()
    if (signIn.at !== 'unread') return refresh()
    if (signIn.reading) return signIn.reading
    const { tries } = signIn
    return core.become({ at: 'unread', tries, reading: restore(core.turn(), tries) }).reading
  }

  async function restore(turn: Turn, tries: number): Promise<PortalState> {
    const saved = await store.read().then(
      (record) => ({ record, grant: readGrant(record), isHopeless: record !== null }),
      (error: unknown) => ({ record: undefined, grant: undefined, isHopeless: unreadableRecord(error) }),
    )
    if (!turn.current()) {
      restored.resolve()
      return core.state()
    }
    const { record, grant, isHopeless } = saved
    if (!grant && record !== null) return notRestored(turn, isHopeless, tries).finally(restored.resolve)

    core.become(grant ? { at: 'held', grant } : { at: 'none' })
    // Before anything goes to the network: the bots' server is held to it at once.
    if (grant?.policy) await core.tell.policy()
    if (grant) await core.packages.restore(grant)
    restored.resolve()
    if (!grant) return core.state().status === 'unavailable' ? core.publish(core.view('signed-out')) : core.state()
    await core.tell.identity(identityOf(grant))
    return refresh()
  }

  async function notRestored(turn: Turn, isHopeless: boolean, tries: number): Promise<PortalState> {
    const isRemoved = isHopeless && (await succeeds(store.write(null)))
    if (!turn.current()) return core.state()
    if (isRemoved) {
      core.become({ at: 'none' })
      return core.publish(core.view('signed-out', 'removed'))
    }
    core.become({ at: 'unread', tries: tries + 1 })
    core.timer.set(retryDelay(tries + 1), start)
    // Told once, not at every try.
    const isTold = core.state().messageCodes?.includes('restoreFailed')
    return isTold ? core.state() : core.publish(core.view('unavailable', 'restoreFailed'))
  }

  return {
    start,
    whenRestored: () => restored.promise,
    /** The keyring may be open now. */
    async readAgain(): Promise<void> {
      if (core.signIn().at === 'unread') await start()
    },
  }
}
