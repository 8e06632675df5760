import type { CloudAccountState, CloudEntitlement } from '../clouds/account-state.ts'
import { readSessionParts } from '../clouds/session-parts.ts'
import type { AccountCore, Held, Turn } from './account-core.ts'
import { followWaitingCloud, isBeingPaid } from './added-cloud.ts'
import { followOpenCheckout, isPlanAwaited } from './bought-plan.ts'
import { REFRESH_MS, sessionRetryWait } from './cloud-cadence.ts'
import { hintOf, identity, sameHint, savedRecord } from './saved-sign-in.ts'
import { CloudRequestFailure, signInEnded } from './service-requests.ts'
import { sessionPace } from './session-pace.ts'

/** The longest that one answer of the service counts. */
const STEADY_MS = 900_000

export interface SavedSignInStore {
  read(): Promise<unknown>
  /** Null removes it. */
  write(record: unknown): Promise<void>
}

interface Needs {
  readonly store: SavedSignInStore
  readonly readEntitlement: (sent: unknown) => CloudEntitlement
  readonly attended: () => boolean
  readonly awaitingWake: () => boolean
  readonly random: () => number
}

/** Reads the session: the only way by which the app learns what the account may use. */
export function createSessionReads(core: AccountCore, needs: Needs) {
  const { clock, timer } = core
  const { store, readEntitlement, attended, awaitingWake, random } = needs
  let underWay: { readonly turn: Turn; readonly read: Promise<CloudAccountState> } | undefined
  let lastAttemptAt = 0

  /** Reads now, or joins the read that is under way. */
  function refresh(): Promise<CloudAccountState> {
    const signIn = core.signIn()
    if (signIn.at === 'ending') return signIn.done
    const turn = core.turn()
    if (underWay?.turn === turn) return underWay.read
    const begun = { turn, read: synchronize(turn) }
    underWay = begun
    const over = () => {
      if (underWay === begun) underWay = undefined
    }
    begun.read.then(over, over)
    return begun.read
  }

  async function synchronize(turn: Turn): Promise<CloudAccountState> {
    const held = core.held()
    if (!held || !turn.current()) return core.state()
    const { grant } = held
    if (grant.expiresAt <= clock.now()) {
      // By a clock that may be set right again. The service isn't asked.
      timer.set(REFRESH_MS, refresh)
      return core.published().message === 'expired'
        ? core.state()
        : core.publish(core.view('reauth-required', 'expired'))
    }
    lastAttemptAt = clock.now()
    const stale = () => !turn.current() || core.held()?.grant.token !== grant.token
    try {
      const answer = await core.ask('session', { token: grant.token, signal: turn.signal })
      if (stale()) return core.state()
      const who = identity(answer)
      const same = who.device.id === grant.device.id && who.account.id === grant.account.id
      if (!same || who.account.email !== grant.account.email || who.expiresAt <= clock.now()) {
        throw new CloudRequestFailure(401, { error: 'invalid_token' }, { message: 'Cloud identity changed.' })
      }
      const entitlement = readEntitlement(Object(answer).entitlement)
      await keep(held, who.expiresAt, entitlement, stale)
      return stale() ? core.state() : verified(answer, entitlement)
    } catch (error) {
      return stale() ? core.state() : failed(error)
    }
  }

  /** Saves what the answer changed of the sign-in. A new end must be saved, or the answer doesn't count. */
  async function keep(held: Held, expiresAt: number, entitlement: CloudEntitlement, stale: () => boolean) {
    const grant = { ...held.grant, expiresAt }
    const plan = hintOf(entitlement)
    const save = async () => (held.unsaved ? undefined : store.write(savedRecord(grant, plan)))
    let { savedPlan } = held
    if (expiresAt !== held.grant.expiresAt) {
      await save()
      savedPlan = plan
    } else if (!sameHint(plan, savedPlan)) {
      savedPlan = await save().then(
        () => plan,
        () => savedPlan, // The next read tries again.
      )
    }
    if (!stale()) core.become({ ...held, grant, plan, savedPlan })
  }

  function verified(answer: unknown, entitlement: CloudEntitlement): CloudAccountState {
    const now = clock.now()
    const active = entitlement.status === 'active'
    const { parts, renewingCloud } = readSessionParts(answer, { active })
    const verifiedUntil = Math.min(
      now + STEADY_MS,
      core.held()?.grant.expiresAt ?? 0,
      // By the service's clock.
      active && entitlement.expiresAt ? entitlement.expiresAt + core.ahead() : Number.POSITIVE_INFINITY,
    )
    core.read({ verifiedUntil, failures: 0, failingUntil: 0, renewingCloud })
    followOpenCheckout(core.buying, { ...parts, entitlement }, now)
    followWaitingCloud(core.adding, parts.clouds)
    const state = { ...core.view('connected'), entitlement, ...parts, verifiedAt: now, verifiedUntil }
    const paying = isPlanAwaited(core.buying, state) || isBeingPaid(core.adding.watched(), parts.clouds)
    const wait = sessionPace({ state, paying, attended: attended(), awaitingWake: awaitingWake() }, random)
    timer.set(Math.min(wait, verifiedUntil - now), refresh)
    return core.publish(state)
  }

  function failed(error: unknown): CloudAccountState {
    if (signInEnded(error)) {
      core.read({ verifiedUntil: 0, failures: 0, failingUntil: 0 })
      timer.stop()
      return core.publish(core.view('reauth-required', 'access-ended'))
    }
    const now = clock.now()
    const { verifiedUntil, failures } = core.reading()
    const wait = sessionRetryWait(failures + 1, {
      retryAfter: Object(error).retryAfter,
      expiresIn: (core.held()?.grant.expiresAt ?? now) - now,
      verifiedIn: verifiedUntil - now,
      attended: attended(),
      waking: awaitingWake(),
      random,
    })
    core.read({ failures: failures + 1, failingUntil: now + Math.max(0, wait) })
    timer.set(wait, refresh)
    const connected = core.published().status === 'connected'
    return core.publish(connected ? undefined : core.view('unavailable', 'unreachable'))
  }

  return {
    refresh,
    lastAttemptAt: () => lastAttemptAt,
    failingUntil: () => core.reading().failingUntil,
    /**
     * Somebody came back to the app: reads now if they may have paid or the last read is a minute old, else brings the
     * next one nearer.
     */
    freshen(): Promise<CloudAccountState> | undefined {
      if (!core.held() || !core.isOpen() || core.published().status === 'reauth-required') return undefined
      const age = clock.now() - lastAttemptAt
      // The clock was set back: how old the last read is can't be known.
      if (age >= REFRESH_MS || age < 0 || core.buying.watched()) return refresh()
      const due = timer.dueAt(refresh)
      if (due !== undefined && due > lastAttemptAt + REFRESH_MS) timer.set(REFRESH_MS - age, refresh)
      return undefined
    },
  }
}
