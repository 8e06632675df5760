import type { CloudAccountState } from '../clouds/account-state.ts'
import type { AccountCore, Held } from './account-core.ts'
import { PAYING_REFRESH_MS } from './cloud-cadence.ts'
import type { KeptPurchase } from './kept-purchase.ts'

export interface CheckoutNeeds {
  readonly refresh: () => Promise<CloudAccountState>
  readonly openBrowser: (url: string) => Promise<unknown>
}

/** Where the payment provider takes money, and where it only plays at it, for the staging service. */
const CHECKOUT_ORIGIN = 'https://checkout.payments.example'
const TEST_CHECKOUT_ORIGIN = 'https://test-checkout.payments.example'

/** The only pages on which a person is ever sent to pay: the payment provider's own. */
export function checkoutDestination(value: unknown, { staging }: { staging: boolean }): string | undefined {
  if (typeof value !== 'string' || value.length > 2_048 || value.includes('#')) return undefined
  const url = URL.parse(value)
  const expected = staging ? TEST_CHECKOUT_ORIGIN : CHECKOUT_ORIGIN
  return url?.origin === expected && !url.username && !url.password ? url.href : undefined
}

/** Sends the person to pay in their browser, and follows the purchase from there. */
export function createCheckoutPage<Bought>(
  core: AccountCore,
  { purchase, refresh, openBrowser }: CheckoutNeeds & { readonly purchase: KeptPurchase<Bought> },
) {
  /** Everybody hears of the purchase, and soon of what came of it. */
  function follow() {
    core.publish()
    core.timer.set(PAYING_REFRESH_MS, refresh)
  }

  return {
    /** False when the sign-in that it was for has ended meanwhile: a browser can take its time to open. */
    async open(bought: Bought, url: string, held: Held): Promise<boolean> {
      await openBrowser(url)
      if (!core.holds(held)) return false
      purchase.keep(bought, url)
      follow()
      return true
    },
    /** Keeps a page that was opened before, for opening it again. */
    keep(bought: Bought, url: string) {
      purchase.keep(bought, url)
      follow()
    },
    /** Opens the page that is kept, however old. False without one. */
    async reopen(): Promise<boolean> {
      const kept = purchase.current()
      if (!kept?.url) return false
      await openBrowser(kept.url)
      if (purchase.current() !== kept) return false
      purchase.change({ startedAt: core.clock.now() })
      follow()
      return true
    },
    done() {
      const kept = purchase.current()
      if (!kept || kept.done) return
      purchase.change({ done: true })
      core.publish()
    },
  }
}
