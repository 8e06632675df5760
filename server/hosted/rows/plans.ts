import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Account } from '../accounts.ts'
import type { Hosted } from '../hosted.ts'
import { priceOf, publicConfig, renewalOf, TIERS, upgradesOf } from '../plans.ts'

const SPAN_MS = 600_000
const source = v.string()
const said = v.optional(v.pipe(v.string(), v.minLength(1), v.maxLength(2_000)))
const survey = v.strictObject({
  cloudId: v.string(),
  answer: v.picklist(['feature', 'price', 'setup', 'broken', 'later', 'other']),
  expected: said,
  improve: said,
})

/** What a signed-in computer does about its account's plan. */
export const rows: Rows<Hosted> = ({ accounts, clouds, checkouts, clock, random }) => {
  /** Prices that were shown, by account and plan. */
  const shown = new Map<string, { readonly confirmation: string; readonly until: number }>()
  const renews = (account: Account, cloudId: string | undefined) =>
    accounts.pays(account) && clouds.of(account).own[0]?.id === cloudId

  const renewal = (to: 'cancel' | 'keep') =>
    row({
      at: `POST /api/cloud/desktop/clouds/:id/${to}`,
      who: ['device'],
      body: v.strictObject({}),
      answer({ caller, path: { id } }) {
        const account = accounts.ofDevice(caller)
        if (!account.plan || !renews(account, id)) return refused(404, 'not_found')
        accounts.setPlan(account.id, { ...account.plan, cancelled: to === 'cancel' })
        const cloud = { id, primary: true, ...renewalOf(accounts.ofDevice(caller)) }
        return { cloudContractVersion: 1, cloud }
      },
    })

  return [
    row({ at: 'GET /api/public/config', who: 'anybody', answer: () => publicConfig }),
    row({
      at: 'POST /api/cloud/desktop/checkout',
      who: ['device'],
      body: v.strictObject({ plan: v.picklist(TIERS), source }),
      answer({ caller, body }) {
        const account = accounts.ofDevice(caller)
        if (accounts.pays(account)) return refused(409, 'already_subscribed')
        return { cloudContractVersion: 1, url: checkouts.start(account, body).url }
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/interest',
      who: ['device'],
      body: v.strictObject({ kind: v.literal('another_cloud') }),
      answer: () => ({ ok: true }),
    }),
    row({
      at: 'POST /api/cloud/desktop/feedback',
      who: ['device'],
      body: survey,
      answer: ({ caller, body }) =>
        renews(accounts.ofDevice(caller), body.cloudId) ? { ok: true } : refused(404, 'not_found'),
    }),
    renewal('cancel'),
    renewal('keep'),
    row({
      at: 'POST /api/cloud/desktop/upgrade/preview',
      who: ['device'],
      body: v.strictObject({ plan: v.string(), source }),
      answer({ caller, body: { plan } }) {
        const account = accounts.ofDevice(caller)
        if (!upgradesOf(account).some((tier) => tier === plan)) return refused(409, 'plan_change_unavailable')
        const [confirmation, until] = [random.secret(), clock.now() + SPAN_MS]
        shown.set(`${account.id} ${plan}`, { confirmation, until })
        const from = account.plan?.tier ?? ''
        return {
          cloudContractVersion: 1,
          tier: plan,
          from,
          trial: false,
          price: priceOf(plan),
          chargeNow: priceOf(plan) - priceOf(from),
          tax: 0,
          currency: 'USD',
          nextBillingAt: account.plan?.until,
          confirmation,
          expiresAt: until,
        }
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/upgrade',
      who: ['device'],
      body: v.strictObject({ plan: v.string(), confirmation: v.string(), source }),
      answer({ caller, body: { plan: tier, confirmation } }) {
        const { id, plan } = accounts.ofDevice(caller)
        const price = shown.get(`${id} ${tier}`)
        shown.delete(`${id} ${tier}`)
        const confirmed = price?.confirmation === confirmation && price.until > clock.now()
        if (!plan || !confirmed) return refused(409, 'confirmation_required')
        accounts.setPlan(id, { ...plan, tier })
        return { cloudContractVersion: 1, status: 'upgraded', tier }
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/room',
      who: ['device'],
      body: v.strictObject({ id: v.optional(v.string()), answer: v.literal('not_now') }),
      answer: () => ({ ok: true }),
    }),
    row({
      at: 'POST /api/cloud/desktop/resize-now',
      who: ['device'],
      body: v.strictObject({}),
      answer: () => ({ state: 'current' }),
    }),
    row({
      at: 'POST /api/cloud/desktop/disk',
      who: ['device'],
      body: v.strictObject({ sizeGb: v.number() }),
      answer: ({ body: { sizeGb } }) => (sizeGb > 100 ? refused(422, 'too_big') : { disk: { gb: sizeGb, maxGb: 100 } }),
    }),
  ]
}
