import { action, entry, fact, group, live } from '../shared/controls.js'
import { comingCloud, furtherCloud, newOrganization, inWords as paid, planName, toChoose } from '../shared/new-cloud.js'
import { go } from '../shared/route.js'

const source = 'app_settings'
const colors = { blue: 'Blue', teal: 'Teal', purple: 'Purple', orange: 'Orange', red: 'Red', yellow: 'Yellow' }
const reasons = { '': 'No answer', price: 'Price', feature: 'Something is missing', broken: 'It doesn’t work' }
const day = (at) => new Date(at).toLocaleDateString([], { dateStyle: 'long' })

const WORDS = {
  none: 'You pay for no plan.',
  signin: 'Sign in again under Account to see your plan.',
  checking: 'Your plan is being checked.',
  attention: 'There is a problem with your payment. The service’s page says what.',
  unavailable: 'The service doesn’t answer. Your plan shows once it does.',
}
/** Of a payment that has arrived, by how far it is with the service. */
const PAID = {
  confirming: 'Your payment has arrived. Your plan begins in a moment.',
  held: 'Your payment has arrived. The service looks into it before your plan begins.',
}
function inWords({ status, tier, renewal, checkout, purchase, account, hasClouds }) {
  if (status === 'none' && purchase) return PAID[purchase.state]
  if (status === 'none' && checkout)
    return `Pay for ${planName(checkout.plan)} in your browser. Once you have, it shows here.`
  if (status === 'none' && hasClouds) return 'You pay nothing for your Clouds.'
  if (status !== 'paid') return (status === 'none' && WORDS[account]) || WORDS[status]
  const plan = tier ? planName(tier) : 'this plan'
  const { cancelled, endsAt, renewsAt } = renewal ?? {}
  if (cancelled) return `You pay for ${plan}. ${endsAt ? `It ends on ${day(endsAt)}.` : 'It won’t be renewed.'}`
  return `You pay for ${plan}.${renewsAt ? ` It is renewed on ${day(renewsAt)}.` : ''}`
}

/** What the person pays for, and how they change that. */
export default async ({ fwb }) => {
  const { cloudAccount, cloudPlan } = fwb
  const offer = await cloudAccount?.offer().catch(() => undefined)
  const choice = (plans, value) => ({ plan: { label: 'Plan', options: toChoose(plans), value } })
  async function read() {
    const { status, tier, renewal, usage } = await cloudPlan.state()
    const { status: account, clouds, checkout, purchase } = (await cloudAccount?.state()) ?? {}
    return {
      ...{ status, tier, renewal, usage, account, hasClouds: !cloudAccount || clouds?.length > 0 },
      ...{ purchase, checkout: checkout?.done ? undefined : checkout },
    }
  }
  const plan = {
    state: read,
    onState: (hear) => cloudAccount?.onState(async () => hear(await read())) ?? (() => {}),
  }
  let priced

  const buying = ({ checkout, purchase }) => [
    ...(checkout && !purchase
      ? [
          action('Your payment in the browser', 'Open it again', () =>
            cloudAccount.reopenCheckout(checkout.plan, source),
          ),
          action('Or in another browser', 'Copy link', () =>
            cloudAccount.copyCheckoutLink().then((done) => done !== false && 'Copied.'),
          ),
        ]
      : []),
    (checkout || purchase) &&
      entry(
        'Name your Cloud',
        'Save',
        ({ name, color }) => cloudAccount.setLook(name, color).then((came) => came ?? 'Saved.'),
        {
          name: 'Name',
          color: { label: 'Color', options: colors },
        },
      ),
    // It has a page of its own, and both could be paid.
    !purchase &&
      entry(
        checkout ? 'Buy another plan instead' : 'A Cloud for your bots',
        'Buy',
        (chosen) => cloudAccount.checkout(chosen.plan, source).then(paid),
        choice(offer.plans, offer.recommended),
        { about: 'You pay in your browser.' },
      ),
  ]
  const changing = ({ usage, renewal }) => [
    ...(usage?.upgrades.length
      ? [
          entry(
            'A larger plan',
            'Show the price',
            async (chosen) => {
              priced = chosen.plan
              const answer = await cloudPlan.upgradePreview(priced, source)
              const { preview } = answer
              return preview ? `$${preview.chargeNow / 100} now, then $${preview.price / 100} a month.` : answer
            },
            choice(usage.upgrades),
          ),
          action('Change to it for that price', 'Change', () => cloudPlan.upgrade(priced, source)),
        ]
      : []),
    renewal?.cancelled
      ? action('Go on after all', 'Keep my plan', () => cloudPlan.keep())
      : renewal &&
        entry(
          'Cancel',
          'Cancel my plan',
          ({ answer, expected }) => cloudPlan.cancel({ answer: answer || null, expected }),
          {
            answer: { label: 'Why?', options: reasons },
            expected: 'What did you expect?',
          },
        ),
  ]
  const signIn = () =>
    action('You aren’t signed in', 'Sign in', () => go('/settings/account'), {
      about: 'Then your plan and your Clouds show here.',
    })
  const isBuying = ({ checkout, purchase }) => Boolean(checkout || purchase)
  const isNew = (now) => now.status === 'none' && (!now.hasClouds || isBuying(now))

  return [
    group(
      undefined,
      undefined,
      live(
        plan,
        (now) => now,
        (now) => [
          now.account === 'signed-out' && !isBuying(now) ? signIn() : fact(inWords(now)),
          ...(now.status === 'paid' ? changing(now) : []),
          ...(isNew(now) && offer?.plans.length ? buying(now) : []),
          now.account !== 'signed-out' && action('Bills and payment', 'Open in the browser', () => cloudPlan.manage()),
        ],
      ),
    ),
    ...(cloudAccount
      ? [comingCloud(fwb), furtherCloud(fwb, { title: 'Another Cloud', source }), newOrganization(fwb)]
      : []),
  ]
}
