import * as v from 'valibot'
import { failureKind } from '../../ground/network-failure.ts'
import { statusForm, type UpdatesConsentRecord, versionForm, withReplacedReceipts } from './consent-record.ts'
import type { ConsentPrefs, SaveConsent } from './consent-saving.ts'

/** What the account's client does here. */
export interface ConsentClient {
  state(): { readonly status: string; readonly account?: SignedIn | undefined }
  updatesConsent(): Promise<unknown>
  recordUpdatesConsent(status: UpdatesConsentRecord['status'], textVersion: string): Promise<void>
  updatesConsentByEmail(input: { email: string; installId: string; textVersion: string }): Promise<string>
  withdrawUpdatesConsent(input: { status: 'declined' | 'withdrawn'; receipt: string }): Promise<void>
}
interface SignedIn {
  readonly id: string
  readonly email: string
}

/** One go at being in step with the service. It began with the person's answer and sign-in of that moment. */
export interface Pass {
  readonly account: SignedIn | undefined
  /** The person has given no other answer since. */
  sameAnswer(): boolean
  /** Nor has another account signed in, or this one out. */
  fresh(): boolean
}

const accountForm = v.object({
  cloudContractVersion: v.literal(1),
  consent: v.nullable(v.object({ status: statusForm, textVersion: versionForm })),
})

/** Brings the answer that is stored here in step with the service's. */
export function createConsentSending({
  prefs,
  save,
  now,
}: {
  prefs: ConsentPrefs
  save: SaveConsent
  now: () => number
}) {
  const stored = prefs.updatesConsent

  async function sendSignedIn(client: ConsentClient, pass: Pass, account: string) {
    const waiting = stored()?.pendingAccounts?.find((answer) => answer.account === account)
    if (waiting) save({ ...stored(), ...waiting, pending: true })
    const record = stored()

    /** An answer by e-mail alone makes way for the account's, and is then withdrawn. */
    function settleOn(answer: UpdatesConsentRecord) {
      if (!pass.fresh()) return
      const { receipt, receiptEmails, email } = record ?? {}
      const replaced = receipt ? [receipt] : []
      save(withReplacedReceipts({ ...answer, receipt: undefined, receiptEmails }, replaced, undefined, email))
    }

    if (record?.pending && record.account === account) {
      await client.recordUpdatesConsent(record.status, record.version)
      if (pass.fresh()) return settleOn({ ...record, pending: undefined })
      const newer = stored()
      if (newer) save(newer, record)
      return
    }

    const { consent } = readAccountConsent(await client.updatesConsent())
    if (!pass.fresh()) return
    if (consent) {
      const { status, textVersion: version } = consent
      const isKnown = record?.status === status && record.account === account && !record.receipt
      const { email, replacedReceipts } = record ?? {}
      if (!isKnown) settleOn({ status, version, at: now(), account, email, replacedReceipts })
      return
    }
    if (!record) return
    if (record.account && record.account !== account) {
      if (record.receipt) settleOn(record)
      return
    }
    await client.recordUpdatesConsent(record.status, record.version)
    settleOn({ ...record, account, pending: undefined })
  }

  async function sendSignedOut(client: ConsentClient, pass: Pass) {
    const record = stored()
    // What an account's person said waits for that account.
    if (!record?.pending || record.account) return
    const { status, version, email, receipt } = record
    if (status === 'opted_in' && email) {
      const given = await optIn(client, email, version)
      return keepReceipt(given, email, pass.sameAnswer())
    }
    if (status !== 'opted_in' && receipt) {
      await withdraw(client, status, receipt)
      if (!pass.sameAnswer()) return
    }
    save({ ...record, pending: undefined })
  }

  /** The service may take an opt-in whose answer gets lost. So the address stays noted until its receipt is here. */
  async function optIn(client: ConsentClient, email: string, textVersion: string): Promise<string> {
    const note = (unanswered: string | undefined) => {
      const record = stored()
      if (record && record.unanswered !== unanswered) save({ ...record, unanswered })
    }
    const before = stored()?.unanswered
    note(email)
    try {
      return await client.updatesConsentByEmail({ email, installId: prefs.installId(), textVersion })
    } catch (error) {
      if (isNotTaken(error)) note(before)
      throw error
    }
  }

  /** Asked again, the service gives the same receipt, by which an opt-in that nobody wants any more can be withdrawn. */
  async function fetchLostReceipt(client: ConsentClient, { account }: Pass) {
    const record = stored()
    if (!record?.unanswered) return
    const { unanswered, version, pending, status, email } = record
    const isSentNext = !account && !record.account && pending && status === 'opted_in' && email === unanswered
    if (!isSentNext) keepReceipt(await optIn(client, unanswered, version), unanswered, false)
  }

  /** It belongs to the answer that is stored now, if that is for the same address, or else to one that was overtaken. */
  function keepReceipt(receipt: string, email: string, isSent: boolean) {
    const kept = stored()
    if (!kept) return
    const record = { ...kept, unanswered: undefined }
    const isItsOwn =
      !record.account && record.email === email && (record.status === 'opted_in' || record.receipt === undefined)
    if (!isSent && !isItsOwn) return save(withReplacedReceipts(record, [receipt], undefined, email))
    const pending = isSent ? undefined : record.pending
    save({ ...withReplacedReceipts(record, [], receipt), receipt, pending })
  }

  async function withdrawReplaced(client: ConsentClient) {
    for (;;) {
      const [receipt] = stored()?.replacedReceipts ?? []
      if (!receipt) return
      await withdraw(client, 'withdrawn', receipt)
      const record = stored()
      if (record?.replacedReceipts?.includes(receipt)) save(withReplacedReceipts(record, [], receipt))
    }
  }

  return async (client: ConsentClient, pass: Pass) => {
    const { account } = pass
    await fetchLostReceipt(client, pass)
    if (!pass.fresh()) return
    if (!account && mayOptInAgain(stored())) {
      await sendSignedOut(client, pass)
      if (pass.fresh()) await withdrawReplaced(client)
      return
    }
    await withdrawReplaced(client)
    if (!pass.fresh()) return
    await (account ? sendSignedIn(client, pass, account.id) : sendSignedOut(client, pass))
    await withdrawReplaced(client)
  }
}

/** One of the receipts to withdraw may be for the very address that is to get e-mails: the service's answer tells. */
function mayOptInAgain(record: UpdatesConsentRecord | null) {
  const { pending, status, email, replacedReceipts = [], receiptEmails = {} } = record ?? {}
  return pending && status === 'opted_in' && email && replacedReceipts.some((receipt) => !receiptEmails[receipt])
}

/** The service said no, or was never reached. */
function isNotTaken(error: unknown): boolean {
  const { status } = Object(error)
  return status < 500 || ['dns', 'refused', 'noRoute'].includes(failureKind(error))
}

async function withdraw(client: ConsentClient, status: 'declined' | 'withdrawn', receipt: string) {
  try {
    await client.withdrawUpdatesConsent({ status, receipt })
  } catch (error) {
    // Nobody gets e-mails by it any more.
    if (Object(error).code !== 'unknown_receipt') throw error
  }
}

function readAccountConsent(answer: unknown) {
  const read = v.safeParse(accountForm, answer)
  if (!read.success) throw new Error('Invalid Cloud consent response.')
  return read.output
}
