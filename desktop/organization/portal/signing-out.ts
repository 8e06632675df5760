import { succeeds } from '../../ground/steps.ts'
import type { GrantStore, PortalCore, SignIn, Turn } from './portal-core.ts'
import { PortalRefusal } from './portal-requests.ts'
import type { PortalState, TextCode } from './portal-state.ts'
import { type Grant, identityOf } from './saved-grant.ts'

/** Ends the sign-in here, at the portal and for the bots. Whatever of it fails, the person hears what is left to do. */
export function createSigningOut(core: PortalCore, store: GrantStore) {
  let ending:
    | { readonly removed: Promise<boolean>; readonly revoked: Promise<boolean>; readonly cleared: Promise<void> }
    | undefined

  function disconnect(): Promise<PortalState> {
    const signIn = core.signIn()
    if (signIn.at === 'ending') return signIn.done
    const ended = endedBy(signIn)
    const turn = core.reset()
    core.setCompany(undefined)
    // The server learns whose it was while the file still says so, unless the app ends meanwhile.
    const told = ended ? Promise.race([core.tell.identity(identityOf(ended)), core.closing]) : Promise.resolve()
    const then = (run: () => Promise<unknown>) => told.then(() => succeeds(run()))
    ending = {
      removed: then(() => store.write(null)),
      // Of one that nobody could read, the portal can't be told.
      revoked: ended ? then(() => revoke(ended)) : Promise.resolve(signIn.at !== 'unread'),
      cleared: core.packages.clear(),
    }
    const stopped = then(() => Promise.all([core.connect(null), core.tell.noPolicy()]))
    return core.become({ at: 'ending', done: end(turn, { ...ending, stopped }, ended) }).done
  }

  async function end(
    turn: Turn,
    { removed, revoked, stopped }: Readonly<Record<'removed' | 'revoked' | 'stopped', Promise<boolean>>>,
    ended: Grant | undefined,
  ): Promise<PortalState> {
    const [isGone, isRevoked, hasStopped] = await Promise.all([removed, revoked, stopped])
    core.become(isGone ? { at: 'none' } : { at: 'stuck', ended })
    if (!turn.current()) return core.state()
    const warnings: TextCode[] = []
    if (!hasStopped) warnings.push('runtimeRunning')
    if (!isRevoked) warnings.push('portalUnreachable')
    if (!isGone) return core.publish(core.view('unavailable', 'clearFailed', ...warnings))
    return core.publish(
      warnings.length ? core.view('signed-out', 'disconnected', ...warnings) : core.view('signed-out'),
    )
  }

  /** No reset cuts it short. */
  async function revoke({ portalOrigin, token }: Grant): Promise<void> {
    try {
      await core.requests.json(portalOrigin, '/api/desktop/session', { method: 'DELETE', body: {}, token })
    } catch (error) {
      // It knows of no such sign-in any more.
      if (!(error instanceof PortalRefusal && error.status === 401)) throw error
    }
  }

  return {
    disconnect,
    revoke,
    /** What a quit waits for: that no sign-in is left on the disk, and that the portal hears of its end. */
    removal: async () => void (await Promise.all([ending?.removed, ending?.cleared])),
    revocation: async () => void (await ending?.revoked),
  }
}
export type SigningOut = ReturnType<typeof createSigningOut>

/** The one to end: also one that is being saved, or whose file couldn't be removed before. */
function endedBy(signIn: SignIn): Grant | undefined {
  if (signIn.at === 'held' || signIn.at === 'saving') return signIn.grant
  return signIn.at === 'stuck' ? signIn.ended : undefined
}
