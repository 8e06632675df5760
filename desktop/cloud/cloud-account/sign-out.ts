import { succeeds } from '../../ground/steps.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { AccountCore, SignIn, Turn } from './account-core.ts'
import { CloudRequestFailure } from './service-requests.ts'
import type { SavedSignInStore } from './session-reads.ts'

/** Ends the sign-in on this computer and at the service, and lets no other begin before its file is gone. */
export function createSignOut(core: AccountCore, store: SavedSignInStore) {
  let quietly = false
  let ending: { readonly removed: Promise<boolean>; readonly revoked: Promise<boolean> } | undefined

  /** Quiet for a sign-in that another one follows at once. Whoever signs out meanwhile ends that too. */
  function signOut({ quiet = false } = {}): Promise<CloudAccountState> {
    const signIn = core.signIn()
    if (signIn.at === 'ending') {
      if (quietly && !quiet) {
        quietly = false
        core.publish(core.view('signed-out'))
      }
      return signIn.done
    }
    quietly = quiet
    const ended = endedBy(signIn)
    // What is in memory alone leaves nothing behind that must go.
    const inMemory = signIn.at === 'held' && signIn.unsaved === true
    const removed = succeeds(store.write(null)).then((gone) => gone || inMemory)
    const revoked = ended ? succeeds(revoke(ended.token)) : Promise.resolve(true)
    ending = { removed, revoked }
    const turn = core.reset()
    const { done } = core.become({ at: 'ending', done: end(turn) })
    if (!quiet) core.publish(core.view('signed-out'))
    return done

    async function end(turn: Turn) {
      const gone = await removed
      const told = await revoked
      const now = core.signIn()
      if (now.at !== 'ending' || now.done !== done) return core.state()
      core.become(gone ? { at: 'none' } : { at: 'stuck', ended, tries: 0 })
      if (!turn.current()) return core.state()
      if (!gone) return core.publish({ ...core.view('unavailable', 'signout-storage-failed'), reset: true })
      if (quietly) return core.state()
      return core.publish(core.view('signed-out', told ? undefined : 'signout-local-only'))
    }
  }

  /** Settles when the service knows that the token has ended, or had ended it before. */
  async function revoke(token: string): Promise<void> {
    try {
      await core.revoke(token)
    } catch (error) {
      const known = error instanceof CloudRequestFailure && !error.opaque && [401, 403].includes(error.status)
      if (!known) throw error
    }
  }

  return {
    signOut,
    revoke,
    /** What a quit waits for: that no sign-in is left on the disk, and that the service hears of its end. */
    removal: async () => (await ending?.removed) ?? true,
    revocation: async () => void (await ending?.revoked),
  }
}
export type SignOut = ReturnType<typeof createSignOut>

/** The sign-in to end: also one that is being saved, or whose file an earlier sign-out couldn't remove. */
function endedBy(signIn: SignIn) {
  if (signIn.at === 'held' || signIn.at === 'saving') return signIn.grant
  if (signIn.at === 'stuck') return signIn.ended
  return signIn.at === 'restoring' ? signIn.stuck?.ended : undefined
}
