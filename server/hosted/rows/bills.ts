import * as v from 'valibot'
import { type Rows, row } from '../../http.ts'
import { pageFile } from '../../page-files.ts'
import type { Hosted } from '../hosted.ts'
import { priceOf, TIERS } from '../plans.ts'

const email = v.pipe(v.string(), v.email())

/** Where a person pays and sees their bill. As elsewhere in this world, whoever types an address owns its account. */
export const rows: Rows<Hosted> = ({ accounts, checkouts, clouds }) => {
  const bill = (address: string) => {
    const account = accounts.of(address)
    const { own } = clouds.of(account)
    const waiting = own.filter(({ status }) => status === 'checkout')
    return {
      declined: own[0]?.status === 'payment_problem',
      /** Further Clouds that aren't paid for yet. */
      waiting: waiting.map(({ id, name }) => ({ id, name })),
      plan: accounts.pays(account) ? account.plan : null,
      wanted: checkouts.get(account.id)?.plan,
      prices: Object.fromEntries(TIERS.map((tier) => [tier, priceOf(tier)])),
    }
  }

  return [
    row({ at: 'GET /cloud/personal/billing', who: 'anybody', answer: () => pageFile('cloud') }),
    row({ at: 'POST /cloud/bill', who: 'anybody', body: v.object({ email }), answer: ({ body }) => bill(body.email) }),
    row({
      at: 'POST /cloud/pay',
      who: 'anybody',
      body: v.object({ email, plan: v.picklist(TIERS) }),
      async answer({ body: { email: address, plan } }) {
        await checkouts.paid(accounts.of(address), plan)
        return bill(address)
      },
    }),
    row({
      at: 'POST /cloud/pay-for',
      who: 'anybody',
      body: v.object({ email, cloud: v.string() }),
      answer({ body: { email: address, cloud } }) {
        if (bill(address).waiting.some(({ id }) => id === cloud)) void clouds.setUp(cloud)
        return bill(address)
      },
    }),
    row({
      at: 'POST /cloud/decline',
      who: 'anybody',
      body: v.object({ email }),
      answer({ body: { email: address } }) {
        const [mine] = clouds.of(accounts.of(address)).own
        if (mine?.status === 'ready') clouds.stopForPayment(mine.id)
        return bill(address)
      },
    }),
    row({
      at: 'POST /cloud/renewal',
      who: 'anybody',
      body: v.object({ email, on: v.boolean() }),
      answer({ body: { email: address, on } }) {
        const { id, plan } = accounts.of(address)
        if (plan) accounts.setPlan(id, { ...plan, cancelled: !on })
        return bill(address)
      },
    }),
  ]
}
