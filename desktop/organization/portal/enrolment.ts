import * as v from 'valibot'
import { deviceCodeFields, deviceForm, slowed, untilPoll } from '../../ground/device-code.ts'
import { cleaner } from '../../ground/forms.ts'
import { succeeds } from '../../ground/steps.ts'
import { ORGANIZATION_ENDED } from '../../ground/token-forms.ts'
import { portalOrigin } from './portal-address.ts'
import type { Attempt, GrantStore, PortalCore, SignIn, Turn } from './portal-core.ts'
import { organizationEnded, PortalRefusal } from './portal-requests.ts'
import type { PortalState, TextCode } from './portal-state.ts'
import { readGrant } from './saved-grant.ts'
import { readConfig } from './session-answers.ts'
import type { SigningOut } from './signing-out.ts'

const LOCKED = 'Unlock your system keychain before connecting an organization.'
const OTHER_FIRST = 'Disconnect your current organization before connecting another.'
/** Why nobody can sign in now, by what this computer has of a sign-in. */
const BLOCKED: { readonly [At in SignIn['at']]?: string } = {
  unread: LOCKED,
  ending: 'Wait for company sign-out to finish before starting another sign-in.',
  saving: OTHER_FIRST,
  held: OTHER_FIRST,
  stuck: OTHER_FIRST,
}

/** What follows the portal's refusals while the person is asked. */
const AFTER: { readonly [code: string]: 'again' | 'slower' | 'denied' } = {
  authorization_pending: 'again',
  slow_down: 'slower',
  access_denied: 'denied',
  expired_token: 'denied',
  invalid_grant: 'denied',
}

const readEnrolment = cleaner(v.object(deviceCodeFields(600)))

interface Needs {
  readonly store: GrantStore
  readonly signingOut: SigningOut
  /** Looks at the saved sign-in now. */
  readonly restore: () => Promise<PortalState>
  /** What follows once the person approved and this computer is signed in. */
  readonly signedIn: () => Promise<PortalState>
  readonly openBrowser: (url: string) => Promise<unknown>
  /** This computer, as the portal shows it. */
  readonly device: { readonly deviceName: string; readonly platform: string }
}

/** Signing in: the person approves this computer on the portal's own page, which it asks about until they have. */
export function createEnrolment(core: PortalCore, needs: Needs) {
  const { clock, timer, requests } = core
  const { store, signedIn, openBrowser } = needs
  const { disconnect, revoke } = needs.signingOut

  async function begin(input: unknown): Promise<PortalState> {
    // What is saved goes first: a keyring that was locked may be open by now.
    if (core.signIn().at === 'unread') {
      const restored = await needs.restore()
      if (core.grant()) return restored
    }
    const canSave = await store.available()
    const blocked = core.isClosed() ? OTHER_FIRST : BLOCKED[core.signIn().at]
    if (blocked) throw new Error(blocked)
    const origin = portalOrigin(Object(input).portalOrigin)
    const device = cleaner(deviceForm)(needs.device)
    if (!device) throw new Error('This desktop platform is not supported.')
    if (!canSave) throw new Error(LOCKED)

    const turn = core.reset()
    core.become({ at: 'asking' })
    core.publish(core.view('connecting'))
    try {
      const config = readConfig(await requests.json(origin, '/api/public/config', { signal: turn.signal }))
      if (!turn.current()) return core.state()
      if (config.hasEnded) return hasEnded()
      if (!config.signsIn) throw new Error('Update the Admin portal before connecting this desktop.')
      const request = { method: 'POST', body: device, signal: turn.signal }
      const answer = await requests.json(origin, '/api/desktop/enrollment', request)
      if (!turn.current()) return core.state()
      const { userCode, ...attempt } = readAttempt(origin, answer)
      core.become({ at: 'asking', attempt })
      const enrollment = { userCode, verificationUri: attempt.page, expiresAt: attempt.expiresAt }
      core.publish({ ...core.view('connecting'), enrollment })
      await openBrowser(attempt.page)
      if (turn.current()) pollLater(attempt)
    } catch (error) {
      if (!turn.current()) return core.state()
      return organizationEnded(error) ? hasEnded() : refused('startFailed')
    }
    return core.state()
  }

  /** The only page that is ever opened is the portal's own, for this very code. */
  function readAttempt(origin: string, answer: unknown): Attempt & { readonly userCode: string } {
    const sent = readEnrolment(answer)
    const page = `${origin}/enroll?code=${sent?.userCode}`
    if (sent?.verificationUriComplete !== page) throw new Error('Invalid company enrollment response.')
    const { deviceCode, userCode, expiresIn, interval } = sent
    const expiresAt = clock.now() + expiresIn * 1000
    return { portalOrigin: origin, deviceCode, userCode, page, expiresAt, interval: interval * 1000 }
  }

  function pollLater(attempt: Attempt) {
    core.become({ at: 'asking', attempt })
    timer.set(untilPoll(attempt, clock.now()), poll)
  }

  async function poll(): Promise<PortalState> {
    const turn = core.turn()
    const attempt = waitingAttempt()
    if (!attempt) return core.state()
    if (attempt.expiresAt <= clock.now()) return refused('codeExpired')
    const { portalOrigin, deviceCode } = attempt
    try {
      // Never called off: what the portal gives out by then has to be ended there.
      const request = { method: 'POST', body: { deviceCode } }
      const answer = await requests.json(portalOrigin, '/api/desktop/enrollment/token', request)
      return (await adopt(portalOrigin, answer, turn)) ? await signedIn() : core.state()
    } catch (error) {
      if (!turn.current()) return core.state()
      if (core.signIn().at === 'saving') return notSaved()
      const next = afterFailure(error)
      if (next === 'ended') return hasEnded()
      if (next !== 'again' && next !== 'slower') return refused(next)
      pollLater(next === 'slower' ? slowed(attempt, Object(error).interval) : attempt)
      return core.state()
    }
  }

  /** Uses a sign-in only once it is on the disk. False for one that nobody wants any more: the portal hears so. */
  async function adopt(portalOrigin: string, answer: unknown, turn: Turn): Promise<boolean> {
    const { accessToken: token, expiresAt, device } = Object(answer)
    const { id: deviceId, organizationId, email } = Object(device)
    const grant = readGrant({ portalOrigin, token, deviceId, organizationId, email, expiresAt })
    if (!grant) throw new Error('Invalid company connection.')
    if (!turn.current()) {
      await succeeds(revoke(grant))
      return false
    }
    if (!core.isLive(grant)) throw new Error('Expired company connection.')
    core.become({ at: 'saving', grant })
    await store.write(grant)
    if (!turn.current()) return false
    core.become({ at: 'held', grant })
    return true
  }

  /** The person approved, and nobody is signed in all the same: they should hear that it failed. */
  async function notSaved(): Promise<PortalState> {
    const { status, message } = await disconnect()
    return status === 'signed-out' && !message ? refused('completeFailed') : core.state()
  }

  function refused(message: TextCode) {
    core.reset()
    return core.publish(core.view('signed-out', message))
  }
  function hasEnded() {
    core.reset()
    return core.publish({ ...core.view('signed-out'), notice: ORGANIZATION_ENDED })
  }

  function waitingAttempt(): Attempt | undefined {
    const signIn = core.signIn()
    return signIn.at === 'asking' ? signIn.attempt : undefined
  }

  return {
    begin,
    /** Opens the page on which the person approves once more. */
    async reopen(): Promise<PortalState> {
      const attempt = waitingAttempt()
      if (attempt && core.isLive(attempt) && !core.isClosed()) await openBrowser(attempt.page).catch(() => {})
      return core.state()
    },
    /** Ends a sign-in that is under way. What is saved stays. */
    async cancel(): Promise<PortalState> {
      const underWay = core.signIn().at === 'asking' || core.state().status === 'connecting'
      return underWay ? disconnect() : core.state()
    },
  }
}

/** Only the portal's own refusal ends the wait; its troubles and pages in between don't. */
function afterFailure(error: unknown): 'again' | 'slower' | 'ended' | 'denied' | 'completeFailed' {
  if (!(error instanceof PortalRefusal)) return 'again'
  const { code, status, interval } = error
  if (organizationEnded(error)) return 'ended'
  if (status === 429 || status >= 500) return 'again'
  return code === 'slow_down' && !Number.isInteger(interval) ? 'completeFailed' : (AFTER[code] ?? 'completeFailed')
}
