import { action, askAgain, entry, fact, group, live, looked, TRY_LATER } from '../shared/controls.js'
import { h, hears } from '../shared/elements.js'
import { day, many } from '../shared/figures.js'
import {
  comingCloud,
  copied,
  furtherCloud,
  newOrganization,
  PLAN,
  inWords as paid,
  toChoose,
} from '../shared/new-cloud.js'
import { endInWords, lostByCancelling, planName, price, trialInWords } from '../shared/plan-words.js'
import { go } from '../shared/route.js'
import { NOT_SIGNED_IN, REFUSED } from '../shared/sign-in.js'
import { grown, largerPlan, room } from './larger-plan.js'
import { use } from './plan-use.js'

const source = 'app_settings'
const colors = { blue: 'Blue', teal: 'Teal', purple: 'Purple', orange: 'Orange', red: 'Red', yellow: 'Yellow' }
const reasons = { '': 'No answer', price: 'Price', feature: 'Something is missing', broken: 'It doesn’t work' }

const WORDS = {
  none: 'You pay for no plan.',
  checking: 'Your plan is being checked.',
  attention: 'There is a problem with your payment. The service’s page says what.',
  unavailable: 'The service doesn’t answer. Your plan shows once it does.',
}
/** Why nobody is signed in, by the account's message. */
const WHY = { ...NOT_SIGNED_IN, 'restore-failed': REFUSED.saved }
/** Of a payment that has arrived, by how far it is with the service. */
const PAID = {
  confirming: 'Your payment has arrived. Your plan begins in a moment.',
  held: 'Your payment has arrived. The service looks into it before your plan begins.',
}
function inWords({ status, tier, renewal, trial, checkout, purchase, account, hasClouds }) {
  if (status !== 'paid' && purchase) return PAID[purchase.state]
  if (status === 'none' && checkout)
    return checkout.signIn && account !== 'connected'
      ? `Sign in in your browser. It goes on to the payment for ${planName(checkout.plan)} then.`
      : `Pay for ${planName(checkout.plan)} in your browser. Once you have, it shows here.`
  if (trial) return trialInWords(trial)
  if (status === 'none' && hasClouds) return 'You pay nothing for your Clouds.'
  if (status !== 'paid') return (status === 'none' && WORDS[account]) || WORDS[status]
  const plan = tier ? planName(tier) : 'this plan'
  const { cancelled, renewsAt } = renewal ?? {}
  if (cancelled) return `You pay for ${plan}. ${endInWords(renewal)}`
  return `You pay for ${plan}.${renewsAt ? ` It is renewed on ${day(renewsAt)}.` : ''}`
}

/** A Cloud of the person's own that runs: one that is stopped needs a plan again, and a team's or a server's brings none. */
const runs = ({ status, teamId, managed }) =>
  !teamId && managed && !['stopped', 'payment_problem', 'ended'].includes(status)

/** What the person pays for, and how they change that. */
export default ({ fwb }) => {
  const { cloudAccount, cloudPlan } = fwb
  let offer
  /** What the person calls the Cloud that they are buying. */
  let look
  /** The plan that they have changed to here. */
  let newTier
  async function read() {
    look = await cloudAccount?.look()
    const { status, tier, renewal, usage, trial, credit, room } = await cloudPlan.state()
    const { status: account, message, clouds, machine, checkout, purchase } = (await cloudAccount?.state()) ?? {}
    return {
      why: WHY[message],
      ...{ status, tier, renewal, usage, trial, credit, room, account, purchase, offer, newTier },
      ...{ hasClouds: !cloudAccount || clouds?.some(runs), isMade: machine?.status === 'provisioning' },
      checkout: checkout?.done ? undefined : checkout,
    }
  }
  // No other page than this computer's own is told of changes.
  const plan = looked(read, () => now)
  const readAgain = async () => plan.tell(await plan.state())
  const changed = (tier) => {
    newTier = tier
    readAgain()
  }
  /** What came of cancelling, or of keeping the plan. Where it worked, the first row says so. */
  async function renewed({ outcome }) {
    if (outcome === 'failed') throw new Error(TRY_LATER)
    if (outcome === 'browser') return 'Your browser goes on with it.'
    await readAgain()
    // What was pressed can have gone with all of its group.
    if (document.activeElement === document.body) now.querySelector('button')?.focus()
    return ''
  }

  /** The way to a payment that the person has begun. */
  function paying({ status, checkout, purchase, account }) {
    if (!checkout || purchase || status === 'paid') return []
    if (checkout.signIn && account !== 'connected')
      return [
        action('No page there?', 'Open it again', () => cloudAccount.reopen()),
        action('Not now', 'Cancel', () => cloudAccount.cancel()),
      ]
    return [
      action('Your payment in the browser', 'Open it again', () =>
        cloudAccount.reopenCheckout(checkout.plan, source).then(paid),
      ),
      checkout.link && action('Or in another browser', 'Copy link', () => cloudAccount.copyCheckoutLink().then(copied)),
    ]
  }
  let nameRow
  /** The same one each time: the payment may well arrive while somebody types. */
  function naming() {
    nameRow ??= entry(
      'Name your Cloud',
      'Save',
      ({ name, color }) => cloudAccount.setLook(name, color).then(() => 'Saved.'),
      {
        name: { label: 'Name', value: look?.name },
        color: { label: 'Color', options: colors, value: look?.color },
      },
    )
    return nameRow
  }
  function buying({ checkout, trial, offer, account }) {
    // Whether a trial is theirs, only their own session says.
    const free = account === 'connected' && Math.min(...offer.plans.map(({ trialDays = 0 }) => trialDays))
    return entry(
      checkout ? 'Buy another plan instead' : trial ? 'Go on with a plan' : 'A Cloud for your bots',
      'Buy',
      (chosen) => cloudAccount.checkout(chosen.plan, source).then(paid),
      { plan: { label: PLAN, options: toChoose(offer.plans), value: offer.recommended } },
      { about: `${free ? `It is free for ${many(free, 'day')}. ` : ''}You pay in your browser.` },
    )
  }
  /** Whoever buys a plan signs in first, and that can fail. */
  const signIn = ({ why = 'Once you are, your plan and your Clouds show here.' }) =>
    action('You aren’t signed in', 'Sign in', () => go('/settings/account'), { about: why })
  const signInAgain = () => action('Your sign-in on this computer has ended', 'Sign in again', () => cloudPlan.signIn())
  const inBrowser = ({ status, trial, renewal }) =>
    action('Bills and payment', 'Open in the browser', () => cloudPlan.manage(), {
      main: status === 'attention' || (trial?.keep === 'portal' && !renewal?.cancelled),
    })
  /** A trial can go on as a smaller plan. */
  const smaller = ({ tier, amount }) =>
    action(`${planName(tier)} instead, for ${price(amount)} a month`, 'Change in the browser', () => cloudPlan.manage())
  /** Only a second yes cancels anything. */
  function cancel(about) {
    const rows = h('div', { class: 'live' })
    const begin = () => rows.replaceChildren(action('You don’t need it any more', 'Cancel…', ask))
    function ask() {
      const yes = entry(
        'Cancel',
        'Cancel my plan',
        ({ answer, expected }) => cloudPlan.cancel({ answer: answer || null, expected }).then(renewed),
        {
          answer: { label: 'Why?', options: reasons },
          expected: 'What did you expect?',
        },
        { about },
      )
      return askAgain(rows, [yes], 'Leave your plan as it is', begin)
    }
    begin()
    return rows
  }

  function rows(now) {
    const { status, account, checkout, purchase, trial, renewal, hasClouds, isMade, offer } = now
    const isBuying = Boolean(checkout || purchase)
    const isSignedOut = ['signed-out', 'connecting'].includes(account)
    // A payment that has arrived has a page of its own, and both could be paid.
    const mayBuy = status === 'none' && !purchase && ['signed-out', 'connected'].includes(account)
    const needsPlan = isBuying || !hasClouds || trial?.keep === 'checkout'
    const { switchTo, personalAmount } = trial ?? {}
    const way = switchTo ?? (personalAmount && { tier: 'personal', amount: personalAmount })
    const standing = isSignedOut && !isBuying ? signIn(now) : fact(now.why ?? inWords(now))
    return [
      status === 'signin' ? signInAgain() : standing,
      renewal?.cancelled && action('Go on after all', 'Keep my plan', () => cloudPlan.keep().then(renewed)),
      ...paying(now),
      account === 'connected' && (isBuying || isMade) && naming(),
      mayBuy && needsPlan && offer?.plans.length > 0 && buying(now),
      way && smaller(way),
      !isSignedOut && inBrowser(now),
    ]
  }

  const now = group(
    undefined,
    undefined,
    live(plan, ({ usage, credit, room, newTier, ...now }) => now, rows),
    live(
      plan,
      ({ newTier }) => newTier,
      (tier) => [tier && grown(fwb, tier)],
    ),
  )
  const change = live(
    plan,
    ({ usage, renewal }) => ({
      plans: usage?.upgrades ?? [],
      lost: renewal?.cancelled === false && lostByCancelling(renewal),
    }),
    ({ plans, lost }) => {
      const rows = [plans.length > 0 && largerPlan(fwb, plans, changed), lost && cancel(lost)].filter(Boolean)
      return rows.length > 0 ? [group('Change your plan', undefined, ...rows)] : []
    },
  )
  const all = [now, room(fwb, plan, changed), use(plan), change]
  if (!cloudAccount) return all
  hears(now, cloudAccount.onState, readAgain)
  // The service may take its time.
  cloudAccount.offer().then(
    (plans) => {
      offer = plans
      readAgain()
    },
    () => {},
  )
  return [...all, comingCloud(fwb), furtherCloud(fwb, { title: 'Another Cloud', source }), newOrganization(fwb)]
}
