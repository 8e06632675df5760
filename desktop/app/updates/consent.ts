import * as v from 'valibot'
import { createBackoff } from '../../ground/backoff.ts'
import { cleanEmail } from '../../ground/clean-email.ts'
import { type Clock, dayClock, isWithin, wait } from '../../ground/clock.ts'
import { statusForm, type UpdatesConsentStatus, withReplacedReceipts } from './consent-record.ts'
import { type ConsentPrefs, consentSaving } from './consent-saving.ts'
import { type ConsentClient, createConsentSending, type Pass } from './consent-sending.ts'

/** Of the wording that the pages show now. */
export const UPDATES_CONSENT_VERSION = '2026-10-23'
const RECHECK_MS = 600_000
/** A page that looks waits no longer for the service. */
const STATE_WAIT_MS = 8_000

interface UpdatesConsentState {
  readonly available: boolean
  /** Nobody has answered yet: the page asks. */
  readonly due: boolean
  readonly status: UpdatesConsentStatus | null
  readonly signedIn: boolean
  /** Where the e-mails go. */
  readonly email: string | null
  readonly version: string
}
export type UpdatesConsent = ReturnType<typeof createUpdatesConsent>

/**
 * Whether the person wants e-mails about updates. Their answer is kept on this computer first, so that nobody is asked twice
 * because the service couldn't be reached, and then brought in step with the service's.
 */
export function createUpdatesConsent({
  prefs,
  account,
  available,
  clock = dayClock,
  random,
}: {
  prefs: ConsentPrefs
  account: () => ConsentClient | undefined
  /** Whether this app may ask at all. */
  available: () => boolean | Promise<boolean>
  clock?: Clock
  random?: () => number
}) {
  const save = consentSaving(prefs)
  const send = createConsentSending({ prefs, save, now: clock.now })
  const backoff = createBackoff({ now: clock.now, random })
  let running: Promise<void> | undefined
  /** How many answers the person has given. */
  let choices = 0
  let inStep: { readonly account: string | undefined; readonly at: number } | undefined
  /** Whose failures the wait counts; nobody's while signed out. */
  let failing: string | undefined
  let lastTold: string | undefined

  async function offered() {
    const client = account()
    return client && (await available()) ? client : undefined
  }
  const signedIn = () => connectedAccount(account()?.state())

  function begin(): Pass {
    const [given, by] = [choices, signedIn()]
    const sameAnswer = () => choices === given
    return { account: by, sameAnswer, fresh: () => sameAnswer() && signedIn()?.id === by?.id }
  }

  /** Settles once nothing has changed while it was under way. Whoever answers after that begins anew. */
  async function untilInStep() {
    for (;;) {
      const pass = begin()
      const id = pass.account?.id
      try {
        const client = await offered()
        if (client) await send(client, pass)
      } catch (error) {
        if (!pass.fresh()) continue
        running = undefined
        if (failing !== id) backoff.ok()
        failing = id
        backoff.failed(error)
        throw error
      }
      if (!pass.fresh()) continue
      running = undefined
      inStep = { account: id, at: clock.now() }
      backoff.ok()
      return
    }
  }

  function sync(): Promise<void> {
    running ??= untilInStep()
    return running
  }

  /** Whether the service has to be asked, or told something. */
  function due(): boolean {
    const id = signedIn()?.id
    if (failing === id && backoff.waiting()) return false
    const { pending, account: owner, replacedReceipts, pendingAccounts } = prefs.updatesConsent() ?? {}
    const waits =
      (pending && owner === id) || replacedReceipts || pendingAccounts?.some((answer) => answer.account === id)
    return Boolean(waits) || !inStep || inStep.account !== id || !isWithin(RECHECK_MS, inStep.at, clock.now())
  }

  function snapshot(): UpdatesConsentState {
    const by = signedIn()
    const record = prefs.updatesConsent()
    const shown = by && record?.account && record.account !== by.id ? null : record
    return {
      available: true,
      due: !shown,
      status: shown?.status ?? null,
      signedIn: by !== undefined,
      email: by?.email ?? (shown?.status === 'opted_in' ? shown.email : undefined) ?? null,
      version: UPDATES_CONSENT_VERSION,
    }
  }

  /** Stores what the person says now. An earlier answer by e-mail alone is kept in mind until it is withdrawn. */
  function keep(status: UpdatesConsentStatus, typed: string | undefined) {
    const by = signedIn()
    const before = prefs.updatesConsent()
    const byEmail = !by && status === 'opted_in'
    const email = (byEmail && typed) || before?.email
    const returning =
      byEmail && email
        ? before?.replacedReceipts?.find((receipt) => before.receiptEmails?.[receipt] === email)
        : undefined
    const isSameAddress = before?.status === 'opted_in' && before.email === email
    const keepsReceipt = !by && !returning && (!byEmail || !email || isSameAddress)
    const replaced = before?.receipt && !keepsReceipt ? [before.receipt] : []
    const answer = {
      ...before,
      status,
      version: UPDATES_CONSENT_VERSION,
      at: clock.now(),
      pending: true,
      account: by?.id,
      email,
      receipt: keepsReceipt ? before?.receipt : returning,
    } as const
    choices += 1
    save(withReplacedReceipts(answer, replaced, returning, before?.email))
  }

  return {
    /** For a page that looks. */
    async state(): Promise<UpdatesConsentState> {
      if (!(await offered())) {
        const nothing = { available: false, due: false, status: null, signedIn: false, email: null }
        return { ...nothing, version: UPDATES_CONSENT_VERSION }
      }
      if (running || due()) await Promise.race([sync().catch(() => {}), wait(clock, STATE_WAIT_MS)])
      return snapshot()
    },
    /** An address counts only without an account. What can't be sent now is sent later. */
    async choose(choice: unknown): Promise<UpdatesConsentState> {
      const { status, email } = Object(choice)
      if (!v.is(statusForm, status)) throw new Error('Choose opted_in, declined or withdrawn.')
      if (!(await offered())) throw new Error('Product updates are not available in this app.')
      const typed = cleanEmail(email) ?? undefined
      if (email && !typed) throw new Error('Enter a valid email address.')
      keep(status, typed)
      await sync().catch(() => {})
      return snapshot()
    },
    /** Fails as the last try did. */
    sync,
    accountChanged(state: ReturnType<ConsentClient['state']>) {
      const id = connectedAccount(state)?.id
      if (id === lastTold) return
      lastTold = id
      if (id !== undefined && due()) sync().catch(() => {})
    },
  }
}

const connectedAccount = (state?: ReturnType<ConsentClient['state']>) =>
  state?.status === 'connected' ? state.account : undefined
