import { fact, group, live } from '../shared/controls.js'
import { day, number } from '../shared/figures.js'
import { price } from '../shared/plan-words.js'

/** What a plan includes, and the unit that it counts in where people know it. */
const METERS = {
  computerHours: ['Computers of your Clouds', 'hours'],
  voice: ['Answers by voice', 'characters'],
  decisions: ['Decisions'],
  x: ['X'],
  research: ['Research'],
  storage: ['Files', 'GB'],
}
const dollars = (usd) => price(Math.round(usd * 100))

function meter({ kind, used, max, usedUp }) {
  const [name, unit] = METERS[kind]
  const share = unit ? `${number(used)} of ${number(max)} ${unit}` : `${Math.round((used / max) * 100)} %`
  return fact(name, usedUp ? 'Used up' : share)
}
const credit = ({ state, remainingUsd, grantedUsd }) =>
  fact(
    'Your trial’s credit for AI',
    state === 'used_up' ? 'Used up' : `${dollars(remainingUsd)} of ${dollars(grantedUsd)} left`,
  )

/** How much of the plan is used, of which `plan` tells. */
export const use = (plan) =>
  live(
    plan,
    (now) => ({ usage: now.usage, credit: now.credit }),
    ({ usage: { meters = [], resetsAt, trialEndsAt } = {}, credit: left }) => {
      const rows = [left && credit(left), ...meters.map(meter)].filter(Boolean)
      const until = trialEndsAt
        ? `This is your trial’s share, until ${day(trialEndsAt)}.`
        : resetsAt && `Each month has its share. The next one begins on ${day(resetsAt)}.`
      return rows.length > 0 ? [group('What you have used', until, ...rows)] : []
    },
  )
