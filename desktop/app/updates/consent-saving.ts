import type { DesktopPrefs } from '../preferences/desktop-prefs.ts'
import type { UpdatesConsentRecord } from './consent-record.ts'

export type ConsentPrefs = Pick<DesktopPrefs, 'installId' | 'updatesConsent' | 'setUpdatesConsent'>
export type SaveConsent = ReturnType<typeof consentSaving>

/** Writes the answer, and keeps those that other accounts gave and the service hasn't heard yet. */
export const consentSaving =
  (prefs: ConsentPrefs) =>
  /** `recorded`: what the service has just taken for its account. */
  (record: UpdatesConsentRecord, recorded?: UpdatesConsentRecord) => {
    const stored = prefs.updatesConsent()
    const unsent = new Map(stored?.pendingAccounts?.map((answer) => [answer.account, answer]))
    if (stored?.pending && stored.account) {
      const { status, version, at, account } = stored
      unsent.set(account, { status, version, at, account })
    }
    const waiting = unsent.get(recorded?.account ?? '')
    const isTaken = waiting && recorded && isSame(waiting, recorded)
    if (isTaken) unsent.delete(waiting.account)
    const isSent = isTaken && record.account === waiting.account
    if (record.account) unsent.delete(record.account)
    prefs.setUpdatesConsent({
      ...record,
      pending: isSent ? undefined : record.pending,
      pendingAccounts: [...unsent.values()],
    })
  }

const isSame = (one: UpdatesConsentRecord, other: UpdatesConsentRecord) =>
  one.status === other.status && one.version === other.version && one.at === other.at
