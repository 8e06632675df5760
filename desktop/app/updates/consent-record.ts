import * as v from 'valibot'
import { cleanEmail } from '../../ground/clean-email.ts'

const UPDATES_CONSENT_STATUSES = Object.freeze(['opted_in', 'declined', 'withdrawn'] as const)
export type UpdatesConsentStatus = (typeof UPDATES_CONSENT_STATUSES)[number]

export const statusForm = v.picklist(UPDATES_CONSENT_STATUSES)
export const versionForm = v.pipe(v.string(), v.regex(/^[a-z0-9][a-z0-9.-]{0,39}$/))
const answer = {
  status: statusForm,
  version: versionForm,
  at: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
}
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused here
const accountId = v.pipe(v.string(), v.regex(/^[^\u0000-\u001f\u007f]{1,128}$/))
const receiptForm = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{43}$/))
const accountAnswer = v.object({ ...answer, account: accountId })
const record = v.object({ ...answer })

/** What this computer's person said about e-mails on product updates. */
export interface UpdatesConsentRecord {
  readonly status: UpdatesConsentStatus
  /** The wording that the person saw. */
  readonly version: string
  readonly at: number
  readonly account?: string
  readonly email?: string
  /** An address that may get e-mails already, though no receipt came for it. */
  readonly unanswered?: string | undefined
  /** The only means to withdraw an answer that was given by e-mail alone. */
  readonly receipt?: string
  /** Receipts of earlier answers, until each is withdrawn. */
  readonly replacedReceipts?: readonly string[]
  readonly receiptEmails?: Readonly<Record<string, string>>
  readonly pendingAccounts?: readonly v.InferOutput<typeof accountAnswer>[]
  /** The answer still has to be sent. */
  readonly pending?: true
}

/** Reads a record strictly in what it must say, leniently in the rest: a malformed optional field is left out. */
export function parseUpdatesConsent(value: unknown): UpdatesConsentRecord | null {
  if (Array.isArray(value) || !v.is(record, value)) return null
  const given = value as unknown as Record<string, unknown>
  const [email, unanswered] = [cleanEmail(given.email), cleanEmail(given.unanswered)]
  const pendingAccounts = list(given.pendingAccounts)
    .map((entry) => v.safeParse(accountAnswer, entry))
    .flatMap((read) => (read.success ? [read.output] : []))

  return withReplacedReceipts(
    {
      ...v.parse(record, value),
      ...(v.is(accountId, given.account) && { account: given.account }),
      ...(email && { email }),
      ...(unanswered && { unanswered }),
      ...(v.is(receiptForm, given.receipt) && { receipt: given.receipt }),
      replacedReceipts: list(given.replacedReceipts).filter((receipt) => v.is(receiptForm, receipt)),
      receiptEmails: (given.receiptEmails ?? {}) as Record<string, string>,
      ...(pendingAccounts.length > 0 && { pendingAccounts }),
      ...(given.pending === true && { pending: true }),
    },
    [],
  )
}

/** The record with these receipts queued for withdrawal, and without the one that was withdrawn. */
export function withReplacedReceipts(
  consent: UpdatesConsentRecord,
  receipts: readonly string[],
  withdrawn?: string,
  email?: string,
): UpdatesConsentRecord {
  const { replacedReceipts = [], receiptEmails = {}, ...rest } = consent
  const queue = [...new Set([...replacedReceipts, ...receipts])].filter((receipt) => receipt && receipt !== withdrawn)
  const emails = queue.flatMap((receipt) => {
    const given = receipts.includes(receipt) && email ? email : ownValue(receiptEmails, receipt)
    const address = cleanEmail(given)
    return address ? [[receipt, address] as const] : []
  })
  return {
    ...rest,
    ...(queue.length > 0 && { replacedReceipts: queue }),
    ...(emails.length > 0 && { receiptEmails: Object.fromEntries(emails) }),
  }
}

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const ownValue = (record: object, key: string): unknown =>
  Object.hasOwn(record, key) ? (record as Record<string, unknown>)[key] : undefined
