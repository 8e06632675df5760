import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { AccountCore, Held } from './account-core.ts'

/** The person's answer to whether they want news of the product by e-mail. */
type UpdatesConsentStatus = 'opted_in' | 'declined' | 'withdrawn'

/** No sign-out cuts an answer short. */
const toItsEnd = { signal: undefined, timeoutMs: 10_000 } as const

const receiptForm = v.object({ receipt: v.pipe(v.string(), v.regex(/^[\w-]{43}$/)) })
const recordedForm = (status: UpdatesConsentStatus) =>
  v.object({ cloudContractVersion: v.literal(1), consent: v.object({ status: v.literal(status) }) })

/** Tells the service whether the person wants its news: for their account, or for an address without one. */
export function createUpdatesConsent(core: AccountCore) {
  function signedIn(): Held {
    const held = core.connected()
    if (!held) throw new Error('Sign in to Zelk Cloud first.')
    return held
  }
  const withoutAccount = (body: object) =>
    core.ask('updates-consent', { path: '/api/updates-consent', method: 'POST', body, ...toItsEnd })

  return {
    /** The account's answer, as the service keeps it. */
    async updatesConsent(): Promise<unknown> {
      const { grant } = signedIn()
      return core.ask('updates-consent', { token: grant.token, ...toItsEnd })
    },
    async recordUpdatesConsent(status: UpdatesConsentStatus, textVersion: string): Promise<void> {
      const answer = await core.post(signedIn(), 'updates-consent', { status, textVersion }, toItsEnd)
      read(recordedForm(status), answer)
    },
    /** Answers the receipt, by which alone the answer can be taken back. */
    async updatesConsentByEmail(input: {
      readonly email: string
      readonly installId: string
      /** Of the words that the person was shown. */
      readonly textVersion: string
    }): Promise<string> {
      const { email, installId, textVersion } = input
      const answer = await withoutAccount({ status: 'opted_in', email, installId, textVersion })
      return read(receiptForm, answer).receipt
    },
    async withdrawUpdatesConsent(input: {
      readonly status: 'declined' | 'withdrawn'
      readonly receipt: string
    }): Promise<void> {
      const { status, receipt } = input
      read(v.object({ ok: v.literal(true) }), await withoutAccount({ status, receipt }))
    },
  }
}

function read<Form extends v.GenericSchema>(form: Form, answer: unknown): v.InferOutput<Form> {
  const sent = cleaner(form)(answer)
  if (sent === undefined) throw new Error('Invalid Cloud consent response.')
  return sent
}
