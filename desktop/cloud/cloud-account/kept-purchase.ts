import { withoutMissing } from '../../ground/forms.ts'

/** How long a purchase shows, and how long the session is read more often for it. */
const SHOWN_MS = 86_400_000
const WATCHED_MS = 1_800_000

export interface Purchase<Bought> {
  readonly bought: Bought
  /** When its page was opened last, or when the app first heard of it. */
  readonly startedAt: number
  /** The page on which the person pays. Only their browser and their clipboard ever get it. */
  readonly url?: string | undefined
  /** What was bought is open, or announced. */
  readonly done?: true
}
export type KeptPurchase<Bought> = ReturnType<typeof createKeptPurchase<Bought>>

/** What the person is buying in their browser. In memory only, and forgotten once the account's turn is over. */
export function createKeptPurchase<Bought>({ now, turn }: { now: () => number; turn: () => unknown }) {
  let kept: (Purchase<Bought> & { readonly turn: unknown }) | undefined
  const current = (): Purchase<Bought> | undefined => (kept?.turn === turn() ? kept : undefined)
  const within = (limit: number) => {
    const purchase = current()
    const age = now() - (purchase?.startedAt ?? Number.NaN)
    // The clock was set back: the purchase would be watched for hours.
    return age >= 0 && age < limit ? purchase : undefined
  }

  return {
    current,
    /** Takes the place of any other. */
    keep(bought: Bought, url?: string) {
      kept = { bought, startedAt: now(), url, turn: turn() }
    },
    forget() {
      kept = undefined
    },
    change(fields: Partial<Purchase<Bought>>) {
      if (kept) kept = { ...kept, ...fields }
    },
    /** What everybody may know of it. */
    shown() {
      const purchase = within(SHOWN_MS)
      if (!purchase) return undefined
      const { bought, startedAt, url, done } = purchase
      return withoutMissing({ ...bought, startedAt, link: url ? (true as const) : undefined, done })
    },
    watched: () => within(WATCHED_MS),
    /** For the person's clipboard. */
    link: () => within(SHOWN_MS)?.url,
  }
}
