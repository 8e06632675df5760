import { group, live, operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { toChoose } from '../shared/new-cloud.js'

const source = 'app_settings'
const colors = { blue: 'Blue', teal: 'Teal', purple: 'Purple', orange: 'Orange', red: 'Red', yellow: 'Yellow' }
const reasons = { '': 'No answer', price: 'Price', feature: 'Something is missing', broken: 'It doesn’t work' }
const day = (at) => new Date(at).toLocaleDateString([], { dateStyle: 'long' })

const WORDS = {
  none: 'You have no plan yet.',
  signin: 'Sign in again under Account to see your plan.',
  checking: 'Your plan is being checked.',
  attention: 'There is a problem with your payment. The service’s page says what.',
}
/** Of a payment that has arrived, by how far it is with the service. */
const PAID = {
  confirming: 'Your payment has arrived. Your plan begins in a moment.',
  held: 'Your payment has arrived. The service looks into it before your plan begins.',
}
function inWords({ status, tier = 'this plan', renewal, checkout, purchase }) {
  if (status === 'none' && purchase) return PAID[purchase.state]
  if (status === 'none' && checkout) return `Pay for ${checkout.plan} in your browser. Once you have, it shows here.`
  if (status !== 'paid') return WORDS[status]
  const { cancelled, endsAt, renewsAt } = renewal ?? {}
  if (cancelled) return `You pay for ${tier}. ${endsAt ? `It ends on ${day(endsAt)}.` : 'It won’t be renewed.'}`
  return `You pay for ${tier}.${renewsAt ? ` It is renewed on ${day(renewsAt)}.` : ''}`
}

/** What the person pays for, and how they change that. */
export default async ({ fwb }) => {
  const { cloudAccount, cloudPlan } = fwb
  const offer = await cloudAccount?.offer().catch(() => undefined)
  const choice = (plans, value) => ({ plan: { label: 'Plan', options: toChoose(plans), value } })
  async function read() {
    const { status, tier, renewal, usage } = await cloudPlan.state()
    const { checkout, purchase } = (await cloudAccount?.state()) ?? {}
    return { status, tier, renewal, usage, purchase, checkout: checkout?.done ? undefined : checkout }
  }
  const plan = {
    state: read,
    onState: (hear) => cloudAccount?.onState(async () => hear(await read())) ?? (() => {}),
  }
  let priced

  const buying = ({ checkout, purchase }) => [
    ...(checkout && !purchase
      ? [
          operation('Open the checkout again', () => cloudAccount.reopenCheckout(checkout.plan, source)),
          operation('Copy its link', () => cloudAccount.copyCheckoutLink()),
        ]
      : []),
    (checkout || purchase) &&
      operation('Name my Cloud', ({ name, color }) => cloudAccount.setLook(name, color), {
        name: 'Name',
        color: { label: 'Color', options: colors },
      }),
    // It has a page of its own, and both could be paid.
    !purchase &&
      operation(
        checkout ? 'Buy another plan instead' : 'Buy',
        (chosen) => cloudAccount.checkout(chosen.plan, source),
        choice(offer.plans, offer.recommended),
      ),
  ]
  const changing = ({ usage, renewal }) => [
    ...(usage?.upgrades.length
      ? [
          operation(
            'Show the price',
            async (chosen) => {
              priced = chosen.plan
              const answer = await cloudPlan.upgradePreview(priced, source)
              const { preview } = answer
              return preview ? `$${preview.chargeNow / 100} now, then $${preview.price / 100} a month.` : answer
            },
            choice(usage.upgrades),
          ),
          operation('Move up for that price', () => cloudPlan.upgrade(priced, source)),
        ]
      : []),
    renewal?.cancelled
      ? operation('Keep my plan', () => cloudPlan.keep())
      : renewal &&
        operation('Cancel my plan', ({ answer, expected }) => cloudPlan.cancel({ answer: answer || null, expected }), {
          answer: { label: 'Why?', options: reasons },
          expected: 'What did you expect?',
        }),
  ]

  return [
    group(
      'Your plan',
      'You pay in your browser.',
      live(
        plan,
        (now) => now,
        (now) => [
          h('p', {}, inWords(now)),
          ...(now.status === 'paid' ? changing(now) : []),
          ...(now.status === 'none' && offer?.plans.length ? buying(now) : []),
          operation('Open the service’s page', () => cloudPlan.manage()),
        ],
      ),
    ),
  ]
}
