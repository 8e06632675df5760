import * as v from 'valibot'
import { deviceCodeFields, deviceForm, slowed, untilPoll } from '../../ground/device-code.ts'
import { cleaner, text, withoutMissing } from '../../ground/forms.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CloudAccountState, CloudMessage } from '../clouds/account-state.ts'
import type { AccountCore, SignInAttempt, Turn } from './account-core.ts'
import type { WantedPlan } from './plan-checkout.ts'
import { issuedGrant, savedRecord } from './saved-sign-in.ts'
import { CloudRequestFailure, failureKind } from './service-requests.ts'
import type { SavedSignInStore } from './session-reads.ts'
import type { SignOut } from './sign-out.ts'

/** What the service is told of this computer. */
export interface Device {
  readonly deviceName: string
  readonly platform: string
  readonly appVersion: string
}
const authorizationForm = v.object({ cloudContractVersion: v.literal(1), ...deviceCodeFields(1_800) })

interface Needs {
  readonly store: SavedSignInStore
  readonly signOut: SignOut
  /** What follows once the person approved and this computer is signed in. */
  readonly signedIn: () => Promise<CloudAccountState>
  readonly openBrowser: (url: string) => Promise<unknown>
  readonly device: Device
  /** Whether the person cleared a saved sign-in in this run: one that can't be saved is then kept in memory. */
  readonly cleared: () => boolean
}

/** Signing in: the person approves this computer on the service's page, which it asks about until they have. */
export function createDeviceSignIn(core: AccountCore, needs: Needs) {
  const { clock, timer, origin, log } = core
  const { store, signedIn, openBrowser, device, cleared } = needs
  const { signOut, revoke } = needs.signOut

  /** On the way to a plan, the service's page leads on to its checkout. */
  async function begin(wanted?: WantedPlan): Promise<CloudAccountState> {
    const { at } = core.signIn()
    if (!core.isOpen() || (at !== 'none' && at !== 'asking')) return core.state()
    const turn = core.reset()
    core.become({ at: 'asking' })
    if (wanted) core.buying.keep({ ...wanted, signIn: true })
    core.publish(core.view('connecting'))
    try {
      const who = cleaner(deviceForm)(device)
      if (!who) throw new Error('Invalid desktop.')
      const appVersion = cleaner(text(40))(device.appVersion)
      const body = withoutMissing({ ...who, appVersion })
      const answer = await core.ask('authorize', { method: 'POST', body, signal: turn.signal })
      if (!turn.current()) return core.state()
      const { userCode, ...attempt } = readAuthorization(answer, wanted)
      core.become({ at: 'asking', attempt })
      core.publish({ ...core.view('connecting'), enrollment: { userCode, expiresAt: attempt.expiresAt } })
      await openBrowser(attempt.page)
      if (turn.current()) timer.set(attempt.interval, poll)
    } catch (error) {
      if (!turn.current()) return core.state()
      log(`[cloud] browser sign-in could not start: ${failureKind(error)}`)
      return refused('signin-failed')
    }
    return core.state()
  }

  /** The only page that is ever opened is the service's own, for this very code. */
  function readAuthorization(answer: unknown, wanted?: WantedPlan): SignInAttempt & { readonly userCode: string } {
    const sent = cleaner(authorizationForm)(answer)
    const page = `${origin}/cloud/desktop?code=${sent?.userCode}`
    if (sent?.verificationUriComplete !== page) throw new Error('Invalid Cloud authorization.')
    const { deviceCode, userCode, expiresIn, interval } = sent
    const next = wanted && new URLSearchParams({ next: 'checkout', plan: wanted.plan, src: wanted.source })
    return {
      deviceCode,
      userCode,
      page: next ? `${page}&${next}` : page,
      expiresAt: clock.now() + expiresIn * 1000,
      interval: interval * 1000,
    }
  }

  async function poll(): Promise<CloudAccountState> {
    const turn = core.turn()
    const attempt = waitingAttempt()
    if (!attempt || !turn.current()) return core.state()
    if (attempt.expiresAt <= clock.now()) return refused('enrollment-expired')
    try {
      const body = { deviceCode: attempt.deviceCode }
      // Never called off: a token that the service gives out by then has to be ended there.
      const answer = await core.ask('token', { method: 'POST', body, signal: undefined })
      return (await adopt(answer, turn)) ? await signedIn() : core.state()
    } catch (error) {
      if (!turn.current()) return core.state()
      if (core.signIn().at === 'saving') return notSaved(error)
      const next = afterFailure(error)
      if (next !== 'again' && next !== 'slower') return refused(next)
      pollAgain(next === 'slower' ? slowed(attempt, Object(error).interval) : attempt)
      return core.state()
    }
  }

  function pollAgain(attempt: SignInAttempt) {
    core.become({ at: 'asking', attempt })
    timer.set(untilPoll(attempt, clock.now()), poll)
  }

  /** Holds a token once it is on the disk. False for one that nobody wants any more: it is ended at the service. */
  async function adopt(answer: unknown, turn: Turn, wanted = () => true): Promise<boolean> {
    const grant = issuedGrant(origin, answer)
    if (!turn.current() || !wanted()) {
      await revoke(grant.token).catch(() => {})
      return false
    }
    if (grant.expiresAt <= clock.now()) throw new Error('Expired Cloud credential.')
    core.become({ at: 'saving', grant })
    const saved = await store.write(savedRecord(grant, undefined)).then(
      () => true,
      (error) => {
        if (!cleared()) throw error
        return false
      },
    )
    if (!turn.current()) return false
    core.become({ at: 'held', grant, ...(!saved && { unsaved: true }) })
    return true
  }

  /** The person approved, and nobody is signed in all the same: they should hear that it failed. */
  async function notSaved(error: unknown): Promise<CloudAccountState> {
    log(`[cloud] the sign-in could not be saved: ${reasonOf(error)}`)
    const { status } = await signOut()
    return status === 'signed-out' ? core.publish(core.view('signed-out', 'signin-failed')) : core.state()
  }

  function refused(message: CloudMessage) {
    core.reset()
    return core.publish(core.view('signed-out', message))
  }

  function waitingAttempt(): SignInAttempt | undefined {
    const signIn = core.signIn()
    return signIn.at === 'asking' ? signIn.attempt : undefined
  }

  return {
    begin,
    adopt,
    notSaved,
    /** Opens the page on which the person approves once more. */
    async reopen(): Promise<CloudAccountState> {
      const attempt = waitingAttempt()
      if (attempt && attempt.expiresAt > clock.now()) {
        await openBrowser(attempt.page).catch((error) => log(`[cloud] no browser: ${failureKind(error)}`))
      }
      return core.state()
    },
    async cancel(): Promise<CloudAccountState> {
      const underWay = core.signIn().at === 'asking' || core.published().status === 'connecting'
      return underWay ? signOut() : core.state()
    },
    /** For a sign-in that has ended. The page never sees "signed out" in between. */
    async signInAgain(): Promise<CloudAccountState> {
      if (core.state().status !== 'reauth-required') throw new Error(core.t('native.cloud.stillSignedIn'))
      core.publish({ status: 'connecting' })
      await signOut({ quiet: true })
      // Cancelled meanwhile, or the old one couldn't be removed.
      return core.published().status === 'connecting' ? begin() : core.state()
    },
  }
}
export type DeviceSignIn = ReturnType<typeof createDeviceSignIn>

/** What a failed poll means. Only the service's own refusal ends the wait; its troubles and pages in between don't. */
function afterFailure(error: unknown): 'again' | 'slower' | 'enrollment-ended' | 'signin-failed' {
  if (!(error instanceof CloudRequestFailure) || error.opaque) return 'again'
  const { code, status } = error
  if (code === 'slow_down') return 'slower'
  if (['access_denied', 'expired_token', 'invalid_grant'].includes(code as string)) return 'enrollment-ended'
  return code === 'authorization_pending' || status === 429 || status >= 500 ? 'again' : 'signin-failed'
}
