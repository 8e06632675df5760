import { action, askAgain, entry, fact, group, live, TRY_LATER } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { day, many } from '../shared/figures.js'
import { PLAN, toChoose } from '../shared/new-cloud.js'
import { planName, price } from '../shared/plan-words.js'

const UNDER_WAY = {
  pending: 'Your payment is on its way. Your new plan shows here once it has arrived.',
  unconfirmed: 'Nobody has answered yet. Your new plan shows here once it counts.',
}
const REFUSED = {
  payment_failed: 'Your payment was declined. Your card stands under “Bills and payment”.',
  not_subscribed: 'You pay for no plan yet.',
  already_on_plan: 'You have this plan already.',
  plan_change_unavailable: 'Your plan can’t be changed now. Please try again later.',
  confirmation_required: 'That price is no longer good. Have it shown again.',
  price_changed: 'The price has changed. Have it shown again.',
  rate_limited: 'That was too often. Wait a few minutes.',
}
const refusal = ({ code }) => new Error(REFUSED[code] ?? TRY_LATER)

/**
 * Rows that lead to a larger plan: `first` makes those to begin with, from what shows a plan's price. Only a yes to that price
 * changes anything. `source` says where the person began, and `changed` hears of the new plan.
 */
function larger({ cloudPlan }, { first, source, changed }) {
  const rows = h('div', { class: 'live' })
  const begin = () => rows.replaceChildren(...first(ask))
  async function ask(tier) {
    const { outcome, preview, status, code } = await cloudPlan.upgradePreview(tier, source)
    if (outcome === 'browser') return 'Your browser goes on with it.'
    if (outcome === 'settled') return UNDER_WAY[status] ?? REFUSED.already_on_plan
    if (outcome !== 'preview') throw refusal({ code })
    const yes = action(planName(tier), 'Change to it', () => change(tier), { about: costs(preview) })
    return askAgain(rows, [yes], 'Leave your plan as it is', begin)
  }
  async function change(tier) {
    const { outcome, code } = await cloudPlan.upgrade(tier, source)
    if (outcome === 'refused' || outcome === 'failed') throw refusal({ code })
    if (outcome !== 'upgraded') {
      // To a second yes, the price would be no longer good.
      rows.replaceChildren(fact(UNDER_WAY[outcome]))
      return ''
    }
    begin()
    changed(tier)
    return ''
  }
  begin()
  return rows
}

function costs({ trial, price: monthly, chargeNow, tax, nextBillingAt }) {
  const now = trial ? 'Nothing now' : `${price(chargeNow)} now${tax ? `, ${price(tax)} of it tax` : ''}`
  return `${now}. Then ${price(monthly)} a month before tax${nextBillingAt ? `, from ${day(nextBillingAt)} on` : ''}.`
}

/** Moving up to one of the plans above the person's own. */
export function largerPlan(fwb, plans, changed) {
  const asked = { tier: { label: PLAN, options: toChoose(plans) } }
  const first = (ask) => [entry('A larger one', 'Show the price', ({ tier }) => ask(tier), asked)]
  return larger(fwb, { first, source: 'app_settings', changed })
}

const gb = (mb) => Math.round(mb / 102.4) / 10
/** What My Cloud was short of in the last day, what a larger plan has instead, and what helps where there is none. */
const SHORT_OF = {
  memory: {
    title: 'Your Cloud is short of memory',
    about: ({ waits, waitMinutes, stopped }) =>
      `Since yesterday, ${many(waits, 'task')} waited for it, ${many(waitMinutes, 'minute')} in all${stopped ? `, and ${stopped} had to stop` : ''}.`,
    instead: ({ memoryMb, fromMemoryMb }) => `${gb(memoryMb)} GB instead of ${gb(fromMemoryMb)}`,
    tip: 'Have fewer bots work at the same time.',
  },
  disk: {
    title: 'Your Cloud is nearly full',
    about: ({ usedGb, capGb }) => `${Math.round(usedGb)} of ${capGb} GB are in use.`,
    instead: ({ diskGb, fromDiskGb }) => `${diskGb} GB instead of ${fromDiskGb}`,
    tip: 'Delete files there that your bots no longer need.',
  },
}

/** What the service says while My Cloud has too little room. */
export const room = (fwb, plan, changed) =>
  live(
    plan,
    (now) => now.room,
    (short) => (short ? [shortOf(fwb, short, changed)] : []),
  )

function shortOf(fwb, { id, cause, plan }, changed) {
  const { title, about, instead, tip } = SHORT_OF[cause.kind]
  const notNow = action(plan ? 'Leave your plan as it is' : tip, plan ? 'Not now' : 'Close', () =>
    fwb.cloudPlan.roomNotNow(id),
  )
  const first = (ask) => [
    action(`${planName(plan.tier)} has ${instead(plan)}`, 'Show the price', () => ask(plan.tier), {
      about: `${price(plan.amount)} a month`,
    }),
    notNow,
  ]
  return group(title, about(cause), plan ? larger(fwb, { first, source: 'app_room', changed }) : notNow)
}

const RESTARTED = { restarting: 'It is back in a few minutes.', current: 'It has that size already.' }
/** My Cloud takes its new size once nobody uses it, or at the person's word. */
export const grown = ({ cloudPlan }, tier) =>
  action(
    `You have ${planName(tier)} now`,
    'Restart My Cloud',
    async () => {
      const said = RESTARTED[await cloudPlan.restartNow()]
      if (!said) throw new Error(TRY_LATER)
      return said
    },
    { about: 'My Cloud takes its new size once it is idle, or when it restarts.' },
  )
