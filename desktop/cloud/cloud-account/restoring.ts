import { wait } from '../../ground/clock.ts'
import { succeeds } from '../../ground/steps.ts'
import { retryDelay, unreadableRecord } from '../../this-computer/credentials/encrypted-record.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { AccountCore, Stuck, Turn } from './account-core.ts'
import { readSavedSignIn } from './saved-sign-in.ts'
import type { SavedSignInStore } from './session-reads.ts'
import type { SignOut } from './sign-out.ts'

/** From so many failed reads, and so long after the first, the person may clear the saved sign-in. */
const RESET_AFTER_TRIES = 3
const RESET_AFTER_MS = 120_000
/** A read that hasn't ended by then has failed: a keyring may wait for ever for an answer. */
const READ_LIMIT_MS = 120_000
/** Whoever is signed in waits no longer for a silent service: My Cloud, where their bots may live, can answer all the same. */
const SILENT_MS = 3_000
/** How long others wait for a read that is under way. */
const READ_WAIT_MS = 5_000

type SignInBlock = 'busy' | 'signed-in' | 'saved' | 'connecting'

/** The saved sign-in at launch: read until it opens, removed if it never can, and cleared only by the person. */
export function createRestoring(
  core: AccountCore,
  {
    store,
    signOut: { revoke },
    refresh,
  }: { store: SavedSignInStore; signOut: SignOut; refresh: () => Promise<CloudAccountState> },
) {
  const { clock, timer } = core
  let cleared = false

  function start(): Promise<CloudAccountState> {
    const before = core.signIn()
    const stuck = before.at === 'stuck' ? before : undefined
    const read = restore(core.turn(), stuck)
    core.become({ at: 'restoring', read, stuck })
    return read
  }

  async function restore(turn: Turn, stuck: Stuck | undefined): Promise<CloudAccountState> {
    const saved = await inTime(store.read()).then(
      (record) => ({ record }),
      (error: unknown) => ({ record: undefined, error }),
    )
    if (!turn.current()) return core.state()
    const signIn = saved.record ? readSavedSignIn(core.origin, saved.record) : undefined
    if (signIn) {
      const { grant, planHint } = signIn
      core.become({ at: 'held', grant, plan: planHint, savedPlan: planHint })
      const callOff = clock.after(SILENT_MS, () => {
        const isWaiting = turn.current() && core.published().message === 'restoring'
        if (isWaiting) core.publish(core.view('unavailable', 'unreachable'))
      })
      return refresh().finally(callOff)
    }
    if ('error' in saved || saved.record) {
      const hopeless = Boolean(saved.record) || ('error' in saved && unreadableRecord(saved.error))
      return notRestored(turn, hopeless, stuck)
    }
    core.become({ at: 'none' })
    const { message } = core.published()
    const waited = message === 'restoring' || message === 'restore-failed'
    return waited ? core.publish(core.view('signed-out')) : core.state()
  }

  async function notRestored(turn: Turn, hopeless: boolean, stuck: Stuck | undefined): Promise<CloudAccountState> {
    const removed = hopeless && (await succeeds(store.write(null)))
    if (!turn.current()) return core.state()
    if (removed) {
      core.become({ at: 'none' })
      return core.publish(core.view('signed-out', 'restore-removed'))
    }
    const tries = (stuck?.tries ?? 0) + 1
    const since = stuck?.since ?? clock.now()
    core.become({ at: 'stuck', ended: stuck?.ended, tries, since })
    timer.set(retryDelay(tries), start)
    const offered = tries >= RESET_AFTER_TRIES && clock.now() - since >= RESET_AFTER_MS
    const told = core.published()
    // The person is told once, and once more when they can do something about it.
    if (told.message === 'restore-failed' && (!offered || told.reset)) return core.state()
    return core.publish({ ...core.view('unavailable', 'restore-failed'), ...(offered && { reset: true }) })
  }

  /** Clears a saved sign-in that can't be read or removed, so that the person can sign in again. */
  async function resetSaved(): Promise<CloudAccountState> {
    const before = core.signIn()
    if (!core.isOpen() || !core.state().reset) return core.state()
    if (before.at === 'restoring') {
      await Promise.race([before.read, wait(clock, READ_WAIT_MS)])
      // It opened after all, and is kept.
      if (core.held()) return refresh()
    }
    const stuck = stuckSignIn()
    if (!core.isOpen() || !stuck) return core.state()
    cleared = true
    const turn = core.reset()
    const { done } = core.become({ at: 'ending', done: clear(turn) })
    return done

    async function clear(turn: Turn) {
      const revoked = stuck?.ended && succeeds(revoke(stuck.ended.token))
      const removed = await succeeds(store.write(null))
      await revoked
      if (!turn.current()) return core.state()
      core.become({ at: 'none' })
      return core.publish(core.view('signed-out', removed ? undefined : 'reset-kept'))
    }
  }

  function stuckSignIn(): Stuck | undefined {
    const signIn = core.signIn()
    if (signIn.at === 'restoring') return signIn.stuck
    return signIn.at === 'stuck' ? signIn : undefined
  }

  /** Why no sign-in may start now; nothing when one may. `connecting` counts one in the browser, too. */
  async function blocked(connecting = false) {
    const before = core.signIn()
    if (before.at === 'ending') await before.done.catch(() => {})
    const signIn = core.signIn()
    if (signIn.at === 'restoring') await Promise.race([signIn.read, wait(clock, READ_WAIT_MS)])
    const reason = signInBlock(connecting)
    if (!reason) return undefined
    const reset = reason === 'saved' && core.state().reset
    return { outcome: 'blocked' as const, reason, ...(reset && { reset }) }
  }

  function signInBlock(connecting: boolean): SignInBlock | undefined {
    const { at } = core.signIn()
    if (!core.isOpen() || at === 'restoring' || at === 'saving' || at === 'ending') return 'busy'
    if (at === 'held') return 'signed-in'
    if (at === 'stuck') return 'saved'
    return connecting && at === 'asking' ? 'connecting' : undefined
  }

  function inTime(read: Promise<unknown>): Promise<unknown> {
    const late = Promise.withResolvers<never>()
    const off = clock.after(READ_LIMIT_MS, () => late.reject(new Error('The saved sign-in was never read.')))
    return Promise.race([read, late.promise]).finally(off)
  }

  return { start, resetSaved, blocked, cleared: () => cleared }
}
export type Restoring = ReturnType<typeof createRestoring>
