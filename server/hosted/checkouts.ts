import type { Clock } from '../clock.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'
import type { Account, Accounts } from './accounts.ts'
import type { Clouds } from './clouds.ts'
import { month } from './plans.ts'

/** A plan that somebody is about to pay for, under their account's id. */
interface Checkout {
  readonly id: string
  readonly plan: string
  readonly source: string
  readonly openUntil: number
  /** Where the payment provider takes the money. */
  readonly url: string
}
interface Needs {
  readonly store: Store
  readonly accounts: Accounts
  readonly clouds: Clouds
  readonly clock: Clock
  readonly random: Random
}
const OPEN_MS = 86_400_000

export function openCheckouts({ store, accounts, clouds, clock, random }: Needs) {
  const open = store.records<Checkout>('checkout')

  return {
    /** The one that is still open. */
    get(account: string): Checkout | undefined {
      const checkout = open.get(account)
      return checkout && checkout.openUntil > clock.now() ? checkout : undefined
    },
    start({ id }: Account, wanted: { readonly plan: string; readonly source: string }): Checkout {
      const url = `https://checkout.payments.example/pay/${random.id()}`
      return open.put({ id, ...wanted, openUntil: clock.now() + OPEN_MS, url })
    },
    /** The money is there: the plan begins, and the account's first Cloud is set up. */
    async paid(account: Account, tier: string) {
      open.remove(account.id)
      accounts.setPlan(account.id, { tier, until: month(clock.now()) })
      const [mine] = clouds.of(account).own
      if (mine?.status === 'ended' || mine?.status === 'payment_problem') clouds.goOn(mine.id)
      if (mine) return
      const about = { kind: 'cloud', name: 'My Cloud', color: null, status: 'setting_up', tier } as const
      const { id } = clouds.add({ ...about, of: [account.email] })
      await clouds.setUp(id)
    },
  }
}
export type Checkouts = ReturnType<typeof openCheckouts>
