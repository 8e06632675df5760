import type { Account } from './accounts.ts'

/** What the service sells, by US cents a month. */
const PRICES = { starter: 1_500, pro: 4_900, max: 9_900, team: 19_900 } as const
type Tier = keyof typeof PRICES
export const TIERS = Object.keys(PRICES) as Tier[]
/** Those that the app moves up to by itself. */
const OWN = ['starter', 'pro', 'max'] as const

const TRIAL = { days: 7, creditUsd: 5, reminderDays: 2 }
const REFUND_DAYS = 14
const MONTH_MS = 30 * 86_400_000

export const priceOf = (tier: string): number => PRICES[tier as Tier] ?? 0
const plans = TIERS.map((tier) => ({ tier, price: { currency: 'USD', interval: 'month', amount: PRICES[tier] } }))
export const month = (from: number) => from + MONTH_MS

/** For anybody, signed in or not. */
export const publicConfig = { plans, trial: TRIAL, refundDays: REFUND_DAYS }

/** For an account that doesn't pay. Only a new customer gets a trial. */
export function offerTo({ version }: Account, open: { readonly plan: string; readonly openUntil: number } | undefined) {
  const { days: trialDays, ...credit } = TRIAL
  const checkout = open && { plan: open.plan, openUntil: open.openUntil }
  return { plans, recommended: 'pro', refundDays: REFUND_DAYS, checkout, ...(!version && { trialDays, ...credit }) }
}

/** The plans above the account's own. */
export const upgradesOf = ({ plan }: Account): Tier[] =>
  OWN.filter((tier) => plan && tier !== plan.tier && PRICES[tier] > priceOf(plan.tier))

export const usageOf = (account: Account) => ({
  tier: account.plan?.tier,
  resetsAt: account.plan?.until,
  meters: [{ kind: 'computerHours', used: 250, max: 300 }],
  upgrades: upgradesOf(account).map((tier) => ({ tier, amount: PRICES[tier] })),
})

/** How the plan goes on, as the Cloud that it pays for shows it. */
export const renewalOf = ({ plan }: Account) =>
  plan && {
    renewal: { trial: false, endsAt: plan.cancelled ? plan.until : null, keptDays: 30 },
    renewsAt: plan.cancelled ? null : plan.until,
    cancelAtPeriodEnd: plan.cancelled === true,
  }
