import * as v from 'valibot'
import { cleanEmail } from '../../ground/clean-email.ts'
import { deviceForm } from '../../ground/device-code.ts'
import { cleaner } from '../../ground/forms.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { releaseVersion } from '../clouds/cloud-list.ts'
import { whole } from '../clouds/forms.ts'
import type { AccountCore, Turn } from './account-core.ts'
import type { Device, DeviceSignIn } from './device-sign-in.ts'
import { createJoinedCalls } from './joined-calls.ts'
import { type Refusal, refusalOf } from './refusals.ts'
import type { Restoring } from './restoring.ts'
import { failureKind } from './service-requests.ts'
import type { SignOut } from './sign-out.ts'

/** The last of so many wrong codes ends an attempt. */
const TRIES = 5

const startedForm = v.object({
  cloudContractVersion: v.literal(1),
  attempt: v.pipe(v.string(), v.regex(/^[\w-]{43}$/)),
  expiresIn: whole(60, 3_600),
  resendAfter: v.fallback(whole(0, 600), 30),
  /** While new accounts are closed, a code comes only to an address that has one. */
  signupOpen: v.fallback(v.boolean(), true),
})

type StartFailure = 'sso' | 'rate-limited' | 'browser' | 'invalid-email' | 'failed'
type VerifyFailure =
  Exclude<StartFailure, 'invalid-email'> | 'expired' | 'two-factor' | 'signup-closed' | 'device-limit'
type Blocked = NonNullable<Awaited<ReturnType<Restoring['blocked']>>>
type WrongCode = { readonly outcome: 'wrong-code'; readonly triesLeft: number }
type EmailStart =
  | {
      readonly outcome: 'sent'
      readonly email: string
      readonly expiresAt: number
      /** From when on another code may be asked for. */
      readonly resendAt: number
      readonly signupOpen: boolean
    }
  | { readonly outcome: StartFailure }
  | Blocked
type EmailVerify =
  | { readonly outcome: 'signed-in'; readonly state: CloudAccountState }
  | WrongCode
  | { readonly outcome: VerifyFailure }
  | Blocked

/** A service that signs in through the browser alone. */
const browserOnly = {
  status: [404, 405, 501],
  code: ['unsupported', 'not_found', undefined],
  fromAnybody: true,
  means: 'browser',
} as const
const startRefusals: readonly Refusal<StartFailure>[] = [
  { status: 403, code: 'sso', means: 'sso' },
  { status: 429, means: 'rate-limited' },
  browserOnly,
  { status: 400, code: 'invalid_request', means: 'invalid-email' },
]
const verifyRefusals: readonly Refusal<VerifyFailure | 'wrong-code'>[] = [
  { status: 400, code: 'invalid_code', means: 'wrong-code' },
  { status: 410, means: 'expired' },
  { status: 403, code: 'sso', means: 'sso' },
  { status: 403, code: 'two_factor', means: 'two-factor' },
  { status: 403, code: 'signup_closed', means: 'signup-closed' },
  { status: 403, code: 'device_limit', means: 'device-limit' },
  { status: 429, means: 'rate-limited' },
  browserOnly,
]

/** A code on its way to the person. Nothing but this process ever knows the attempt's name. */
interface Mailed {
  readonly attempt: string
  readonly email: string
  readonly expiresAt: number
  readonly wrong: number
  /** Whatever ends the account's turn ends the attempt. */
  readonly turn: Turn
}

interface Needs {
  readonly device: Device
  readonly blocked: Restoring['blocked']
  readonly adopt: DeviceSignIn['adopt']
  readonly signOut: SignOut['signOut']
  readonly refresh: () => Promise<CloudAccountState>
}

/** Signing in without the browser: the service mails a code, and the person types it here. */
export function createEmailSignIn(core: AccountCore, { device, blocked, adopt, signOut, refresh }: Needs) {
  const { clock, log } = core
  let mailed: Mailed | undefined
  /** Of two starts at once, the one begun last holds. */
  let lastStart: object | undefined
  /** The last digit and the Enter key may both send a code, which the service takes once. */
  const once = createJoinedCalls<EmailVerify>()

  const pending = () => (mailed?.turn === core.turn() ? mailed : undefined)
  const isPending = ({ attempt }: Mailed) => pending()?.attempt === attempt
  const ask = (step: 'start' | 'verify', body: object) =>
    core.ask('', { method: 'POST', path: `/api/cloud/app/sign-in/${step}`, body })

  async function emailStart(address: unknown): Promise<EmailStart> {
    const block = await blocked(true)
    if (block) return block
    const email = cleanEmail(address)
    if (!email) return { outcome: 'invalid-email' }
    const who = cleaner(deviceForm)(device)
    if (!who) return { outcome: 'browser' }
    const turn = core.turn()
    const start = {}
    lastStart = start
    // A code for another address is never this one's, whatever comes of the new start.
    if (pending()?.email !== email) mailed = undefined
    try {
      const answer = await ask('start', { email, ...who, appVersion: releaseVersion(device.appVersion) ?? '0.0.0' })
      const sent = cleaner(startedForm)(answer)
      if (!sent || !turn.current() || lastStart !== start) return { outcome: 'failed' }
      const { attempt, expiresIn, resendAfter, signupOpen } = sent
      const now = clock.now()
      const expiresAt = now + expiresIn * 1000
      mailed = { attempt, email, expiresAt, wrong: 0, turn }
      return { outcome: 'sent', email, expiresAt, resendAt: now + resendAfter * 1000, signupOpen }
    } catch (error) {
      if (!turn.current()) return { outcome: 'failed' }
      const outcome = refusalOf(error, startRefusals)?.means ?? 'failed'
      if (outcome === 'failed') log(`[cloud] email sign-in could not start: ${failureKind(error)}`)
      return { outcome }
    }
  }

  async function emailVerify(typed: unknown): Promise<EmailVerify> {
    const sent = pending()
    const code = cleanCode(typed)
    if (!sent || sent.expiresAt <= clock.now()) {
      mailed = undefined
      return { outcome: 'expired' }
    }
    if (!code) return wrongCode(sent)
    return once(`${sent.attempt} ${code}`, () => verify(sent, code))
  }

  async function verify(sent: Mailed, code: string): Promise<EmailVerify> {
    const block = await blocked()
    if (block) return block
    if (!isPending(sent)) return { outcome: 'expired' }
    let answer: unknown
    try {
      answer = await ask('verify', { attempt: sent.attempt, code })
    } catch (error) {
      return sent.turn.current() ? refused(error, sent) : { outcome: 'failed' }
    }
    return takeUp(answer, sent)
  }

  async function takeUp(answer: unknown, sent: Mailed): Promise<EmailVerify> {
    const { turn } = sent
    try {
      if (!(await adopt(answer, turn, () => isPending(sent)))) return { outcome: 'failed' }
    } catch {
      if (!turn.current()) return { outcome: 'failed' }
      const issued = core.signIn().at === 'saving'
      if (isPending(sent)) {
        log(`[cloud] email sign-in grant ${issued ? 'could not be saved' : 'was invalid'}`)
        mailed = undefined
      }
      if (issued) await signOut()
      return { outcome: 'failed' }
    }
    mailed = undefined
    return { outcome: 'signed-in', state: await refresh() }
  }

  function refused(error: unknown, sent: Mailed): EmailVerify {
    const outcome = refusalOf(error, verifyRefusals)?.means ?? 'failed'
    const now = isPending(sent) ? mailed : undefined
    if (now && outcome === 'wrong-code' && now.wrong + 1 < TRIES) {
      mailed = { ...now, wrong: now.wrong + 1 }
      return wrongCode(mailed)
    }
    if (now && outcome === 'failed') log(`[cloud] email sign-in verification failed: ${failureKind(error)}`)
    if (now) mailed = undefined
    return { outcome: outcome === 'wrong-code' ? 'expired' : outcome }
  }

  return {
    /** Has a code mailed. */
    emailStart,
    /** Signs in with the code that came. */
    emailVerify,
    emailCancel() {
      mailed = undefined
      lastStart = undefined
    },
  }
}

const wrongCode = ({ wrong }: Mailed): WrongCode => ({ outcome: 'wrong-code', triesLeft: TRIES - wrong })

/** Eight digits, in groups or not. */
function cleanCode(typed: unknown): string | undefined {
  if (typeof typed !== 'string' || typed.length > 32) return undefined
  const digits = typed.replace(/[\s-]/g, '')
  return /^\d{8}$/.test(digits) ? digits : undefined
}
