import type { CloudAccountState } from '../clouds/account-state.ts'
import { planMachine } from '../clouds/team-plan.ts'
import type { CheckoutSource } from './checkout-sources.ts'
import type { KeptPurchase } from './kept-purchase.ts'

/** The plan that the person is buying. */
export interface BoughtPlan {
  readonly plan: string
  /** Null for a purchase that the session told of. */
  readonly source: CheckoutSource | null
  /** They sign in first, and the service's page leads on to the checkout. */
  readonly signIn?: true
}

/** What everybody may know of it. */
export function shownPlan(buying: KeptPurchase<BoughtPlan>): CloudAccountState['checkout'] {
  const shown = buying.shown()
  if (!shown) return undefined
  const { source, ...checkout } = shown
  return checkout
}

/** Takes up a checkout that the service holds open: begun before the app was started, or somewhere else. */
export function followOpenCheckout(
  buying: KeptPurchase<BoughtPlan>,
  { offer, entitlement }: Pick<CloudAccountState, 'offer' | 'entitlement'>,
  now: number,
) {
  const open = offer?.checkout
  if (buying.current() || !open || open.openUntil <= now || entitlement?.status === 'active') return
  buying.keep({ plan: open.plan, source: null })
}

/** Whether the person may be paying at this moment, or waits for what they paid for. */
export const isPlanAwaited = (buying: KeptPurchase<BoughtPlan>, state: CloudAccountState): boolean =>
  buying.watched() !== undefined && planMachine(state)?.status !== 'ready'
