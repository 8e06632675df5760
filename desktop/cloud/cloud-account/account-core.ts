import type { Clock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { STAGING_CLOUD_ORIGIN } from '../../ground/hosted-service.ts'
import { createOneTimer } from '../../ground/one-timer.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { AddedCloud, CloudAccountState, CloudMessage, PlanHint } from '../clouds/account-state.ts'
import { type BoughtPlan, shownPlan } from './bought-plan.ts'
import { createKeptPurchase } from './kept-purchase.ts'
import type { CloudAccountGrant } from './saved-sign-in.ts'
import type { AskService, CloudRequest } from './service-requests.ts'

/** What this computer has of a sign-in. One value at a time, so that nobody is ever half signed in. */
export type SignIn =
  /** The saved one is being read. */
  | { readonly at: 'restoring'; readonly read?: Promise<unknown>; readonly stuck?: Stuck | undefined }
  | { readonly at: 'none' }
  /** The person is asked in the browser. */
  | { readonly at: 'asking'; readonly attempt?: SignInAttempt }
  /** Issued, and not on the disk yet. */
  | { readonly at: 'saving'; readonly grant: CloudAccountGrant }
  | Held
  | { readonly at: 'ending'; readonly done: Promise<CloudAccountState> }
  | Stuck

export interface Held {
  readonly at: 'held'
  readonly grant: CloudAccountGrant
  /** In memory alone. */
  readonly unsaved?: true
  /** The paid plan that was verified last. */
  readonly plan?: PlanHint | undefined
  /** What the saved sign-in says of the plan. */
  readonly savedPlan?: PlanHint | undefined
}
/** The file may hold a sign-in that can't be read now, or couldn't be removed: no other one begins meanwhile. */
export interface Stuck {
  readonly at: 'stuck'
  /** The sign-in that has ended, if its file couldn't be removed. */
  readonly ended?: CloudAccountGrant | undefined
  /** Reads that failed, and since when. */
  readonly tries: number
  readonly since?: number
}
export interface SignInAttempt {
  readonly deviceCode: string
  /** The service's page on which the person approves it. */
  readonly page: string
  readonly expiresAt: number
  /** Milliseconds between two polls. */
  readonly interval: number
}

/** From one reset of the account to the next: what began in one turn changes nothing in another. */
export interface Turn {
  readonly signal: AbortSignal
  current(): boolean
}

/** How the reads of the session go. */
interface Reading {
  /** Until when the service's last word counts. */
  readonly verifiedUntil: number
  readonly failures: number
  /** When a failing read is tried again. */
  readonly failingUntil: number
  /** The Cloud whose plan this account may cancel. Pages never name it. */
  readonly renewingCloud?: string | undefined
}
const nothingRead: Reading = { verifiedUntil: 0, failures: 0, failingUntil: 0 }

/** From so many failed reads in a row on, the person is told that what they see is being checked. */
const CHECKING_AFTER = 2

interface CoreNeeds {
  readonly origin: string
  readonly clock: Clock
  readonly ask: AskService
  readonly ahead: () => number
  readonly onState: (state: CloudAccountState) => void
  readonly t: NativeText
  readonly log: (line: string) => void
}
export type AccountCore = ReturnType<typeof createAccountCore>

/** What all operations of the account share: its sign-in, its turn, its state and its way to the service. */
export function createAccountCore({ origin, clock, ask, ahead, onState, t, log }: CoreNeeds) {
  const timer = createOneTimer(clock)
  let base: CloudAccountState = { status: 'signed-out', message: 'restoring' }
  let signIn: SignIn = { at: 'restoring' }
  let reading = nothingRead
  let open: 'open' | 'quiet' | 'closed' = 'open'
  let waking = false
  let [telling, toldAgain] = [false, false]
  let turn = newTurn()
  const purchases = { now: clock.now, turn: () => turn }
  const buying = createKeptPurchase<BoughtPlan>(purchases)
  const adding = createKeptPurchase<AddedCloud>(purchases)

  function newTurn(): Turn & { end(): void } {
    const stop = new AbortController()
    const made = {
      signal: stop.signal,
      current: (): boolean => made === turn && open === 'open',
      end: () => stop.abort(),
    }
    return made
  }

  /** Ends everything that is under way, but for revocations. */
  function reset(): Turn {
    timer.stop()
    turn.end()
    turn = newTurn()
    reading = nothingRead
    if (signIn.at === 'asking') signIn = { at: 'none' }
    return turn
  }

  const held = () => (signIn.at === 'held' ? signIn : undefined)

  function view(status: CloudAccountState['status'], message?: CloudMessage): CloudAccountState {
    const { grant, plan } = held() ?? {}
    return frozen(
      withoutMissing({
        status,
        message,
        account: grant?.account,
        deviceId: grant?.device.id,
        expiresAt: grant?.expiresAt,
        lastPlan: status === 'connected' ? undefined : plan,
      }) as CloudAccountState,
    )
  }

  /** The clock alone turns a verified state into one that isn't. */
  function standing(): CloudAccountState {
    if (base.status !== 'connected') return base
    const now = clock.now()
    if ((held()?.grant.expiresAt ?? 0) <= now) return view('reauth-required', 'expired')
    if (reading.verifiedUntil <= now) return view('unavailable', 'verification-expired')
    return reading.failures >= CHECKING_AFTER ? { ...base, checking: true } : base
  }

  function state(): CloudAccountState {
    const now = standing()
    const [checkout, added] = [shownPlan(buying), adding.shown()]
    return {
      ...now,
      ...(checkout && { checkout }),
      ...(added && { adding: added }),
      ...(waking && now.status === 'connected' && { waking }),
      ...(held()?.unsaved && { unsaved: true }),
      ...(origin === STAGING_CLOUD_ORIGIN && { staging: true }),
    }
  }

  /** Without a state, tells the same one again, since something that follows from it has changed. */
  function publish(next = base): CloudAccountState {
    base = next === base ? base : frozen(withoutMissing(next) as CloudAccountState)
    // Whoever hears a state may change it. The new one goes round once the one before has reached everybody.
    toldAgain = true
    if (!telling) {
      telling = true
      while (toldAgain) {
        toldAgain = false
        onState(state())
      }
      telling = false
    }
    return state()
  }

  /** Asks the service. What is asked in the account's name is refused once another account takes over. */
  async function askNow(...[route, request = {}]: Parameters<AskService>): Promise<unknown> {
    if (request.token && open !== 'open') throw new Error('This sign-in is no longer in use.')
    return ask(route, { signal: turn.signal, ...request })
  }

  return {
    origin,
    clock,
    timer,
    t,
    log,
    buying,
    adding,
    state,
    view,
    publish,
    /** The state that was published last, whatever the clock says. */
    published: () => base,
    signIn: () => signIn,
    held,
    /** The sign-in, while the service's last word on it counts. */
    connected: () => (standing().status === 'connected' ? held() : undefined),
    /** Whether a sign-in is still the one that is held. */
    holds: ({ grant }: Held) => held()?.grant.token === grant.token,
    become<Next extends SignIn>(next: Next): Next {
      signIn = next
      return next
    },
    turn: (): Turn => turn,
    reset,
    reading: () => reading,
    read(change: Partial<Reading>) {
      reading = { ...reading, ...change }
    },
    isOpen: () => open === 'open',
    isQuiet: () => open === 'quiet',
    /** Another account takes over: nothing is asked for this one any more. */
    quieten() {
      if (open === 'open') open = 'quiet'
      reset()
    },
    /** Forgets the sign-in, to read the one that is saved now. */
    startAfresh() {
      if (open === 'quiet') open = 'open'
      reset()
      signIn = { at: 'restoring' }
      base = { status: 'signed-out', message: 'restoring' }
      waking = false
    },
    close() {
      open = 'closed'
      reset()
    },
    setWaking(on: unknown) {
      if (waking === (on === true)) return
      waking = on === true
      publish()
    },
    ask: askNow,
    ahead,
    /** Asks in the name of a sign-in. */
    post: ({ grant }: Held, route: string, body: object = {}, more: CloudRequest = {}): Promise<unknown> =>
      askNow(route, { method: 'POST', body, token: grant.token, ...more }),
    /** Ends a token at the service. No reset cuts it short. */
    revoke: (token: string) => ask('session', { method: 'DELETE', body: {}, token }),
  }
}

/** The state is asked for all the time: nobody can change this, so everybody may share it. */
function frozen<Value>(value: Value): Value {
  if (Object.isFrozen(value)) return value
  for (const part of Object.values(value as object)) frozen(part)
  return Object.freeze(value)
}
