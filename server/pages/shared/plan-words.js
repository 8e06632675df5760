import { day, many } from './figures.js'

/** The service has it in small letters. */
export const planName = (tier) => `${tier[0].toUpperCase()}${tier.slice(1)}`
/** Of cents. Whole dollars stand without any. */
export const price = (cents) => `$${cents % 100 ? (cents / 100).toFixed(2) : cents / 100}`

const OWN = ['starter', 'personal', 'pro', 'max']
const TRIALS = {
  active: ({ endsAt, amount }, plan) => [
    `You try ${plan} for free until ${day(endsAt)}.`,
    amount > 0 && `Your first payment is due then: ${price(amount)}.`,
  ],
  ending: ({ endsAt, deleteAt }, plan) => [
    `You try ${plan} for free until ${day(endsAt)}, and pay nothing then.`,
    deleteAt && `What is in your Cloud is deleted on ${day(deleteAt)}.`,
  ],
  processing: ({ holdUntil }) => [
    'Your trial is over, and your first payment is on its way.',
    holdUntil && `Your Cloud goes on without it until ${day(holdUntil)}.`,
  ],
  late: ({ holdUntil, deleteAt }) => [
    'Your trial is over, and your first payment hasn’t arrived.',
    holdUntil && `Without it, your Cloud stops on ${day(holdUntil)}.`,
    deleteAt && `What is in it is deleted on ${day(deleteAt)}.`,
  ],
  ended: ({ deleteAt }) => [
    'Your trial is over, and your Cloud is stopped.',
    deleteAt && `What is in it is deleted on ${day(deleteAt)}, unless you choose a plan.`,
  ],
}
/** How the person's free trial stands, and what comes of it. */
export const trialInWords = (trial) =>
  TRIALS[trial.state](trial, OWN.includes(trial.tier) ? planName(trial.tier) : 'a Cloud')
    .filter(Boolean)
    .join(' ')

const DAY_MS = 86_400_000
/** What is lost with a plan, before the person cancels it. `team` is the name of one whose Cloud it pays for. */
export function lostByCancelling({ trial, keptDays, team }) {
  const end = `once ${trial ? 'your trial' : 'the time that you paid for'} is over`
  const stops = team ? `${team} stops for everybody ${end}.` : `Your Cloud stops ${end}.`
  if (keptDays === null) return stops
  return `${stops} What is in it is deleted ${keptDays > 0 ? `${many(keptDays, 'day')} later` : 'then'}.`
}
/** The same, once they have cancelled it. */
export function endInWords({ endsAt, keptDays, team }) {
  if (!endsAt) return 'It won’t be renewed.'
  const end = `It ends on ${day(endsAt)}.`
  if (keptDays === null) return end
  return `${end} What is in ${team ?? 'your Cloud'} is deleted on ${day(endsAt + keptDays * DAY_MS)}.`
}
