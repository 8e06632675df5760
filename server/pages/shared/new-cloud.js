import { action, entry, fact, group, live, TRY_LATER } from './controls.js'
import { planName, price } from './plan-words.js'
import { chosen, color } from './swatches.js'

const STATUS = {
  checkout: 'Waits for its payment in your browser',
  setting_up: 'Being set up',
  problem: 'Something is wrong. “Bills and payment” under Plan says what.',
}
const BLOCKED = {
  cap: 'You have as many Clouds as one account can have.',
  checkout_open: 'Another one still waits for its payment.',
  rate: 'You bought several just now. Try again later.',
  signups_closed: 'No further Cloud is sold now.',
  conflict: 'Your account pays for a plan already.',
  'rate-limited': 'That was too often. Wait a few minutes.',
}

/** What came of a checkout. */
export function inWords({ outcome, blocked, state }) {
  if (outcome === 'opened') return 'Your browser goes on with it.'
  if (outcome === 'signing-in' && state.status === 'connecting') return 'Your browser asks you to sign in first.'
  throw new Error(BLOCKED[blocked ?? outcome] ?? TRY_LATER)
}

export const PLAN = 'Plan, by the month'
/** Plans to choose from, by name and monthly price. */
export const toChoose = (plans) =>
  Object.fromEntries(plans.map(({ tier, amount }) => [tier, `${planName(tier)}, ${price(amount)}`]))

/** Buying a further Cloud, as it stands now. The places change with it. */
const buying = ({ cloudAdd, workspaces }) => ({
  state: cloudAdd.state,
  onState: (hear) => workspaces.onChanged(async () => hear(await cloudAdd.state())),
})

/** The further Cloud that the person has bought, until they open it. */
export function comingCloud(fwb, { opened = () => {} } = {}) {
  /** When its payment began. Whoever saw it on its way opens it here, also once a note has told of it. */
  let seen
  return live(
    buying(fwb),
    ({ adding }) => {
      if (!adding || (adding.done && adding.startedAt !== seen)) return undefined
      seen = adding.startedAt
      return adding
    },
    (adding) => (adding ? [coming(fwb.cloudAdd, adding, opened)] : []),
  )
}

function coming(cloudAdd, { name, status, progress, link }, opened) {
  const percent = progress ? `, ${Math.round(progress * 100)} %` : ''
  const isPayable = link && status === 'checkout'
  return group(
    undefined,
    undefined,
    status === 'ready'
      ? action(`“${name}” is ready`, 'Open', () => cloudAdd.open().then(opened))
      : fact(name, `${STATUS[status]}${percent}`),
    isPayable && action('Pay for it', 'Reopen checkout', () => cloudAdd.reopen()),
    isPayable && action('Or in another browser', 'Copy link', () => cloudAdd.copyLink().then(copied)),
  )
}
export const copied = (done) => done !== false && 'Copied.'

/** Buying another Cloud. `first` is for whoever has none: they begin with a plan. */
export const furtherCloud = (fwb, { title, source, first = () => [] } = {}) =>
  live(
    buying(fwb),
    ({ hasCloud, canAdd, blocked, offer, count }) => ({ hasCloud, canAdd, blocked, plans: offer?.plans, count }),
    ({ hasCloud, ...sale }) => (hasCloud ? [group(title, undefined, forSale(fwb.cloudAdd, sale, source))] : first()),
  )

function forSale(cloudAdd, { canAdd, blocked, plans, count }, source) {
  if (blocked === 'checkout_open') return fact(BLOCKED.checkout_open)
  if (!canAdd)
    return action(BLOCKED[blocked] ?? BLOCKED.signups_closed, 'Tell me once I can', () =>
      cloudAdd.interest().then(
        () => 'You will hear of it.',
        () => {
          throw new Error(TRY_LATER)
        },
      ),
    )
  if (!plans) return fact('What there is to buy can’t be read now', '', 'Come back here in a minute.')
  if (plans.length === 0) return fact(BLOCKED.signups_closed)
  return entry(
    '',
    'Continue to checkout',
    (to) => cloudAdd.start(to.tier, to.name, chosen(to.color), source).then(inWords),
    {
      tier: { label: PLAN, options: toChoose(plans) },
      name: { label: 'Name', value: `Cloud ${count + 1}` },
      color: color(),
    },
    { about: 'You pay for it in your browser.' },
  )
}

const NOT_MADE = {
  taken: 'Another organization has this name.',
  no_team_plan: 'Only a Team plan pays for it.',
  limit: 'Your plan pays for no further one.',
  rate: 'You made several just now. Try again later.',
  off: 'No organizations are made now.',
}
/** An organization that the person's Team plan pays for. */
export const newOrganization = (fwb) =>
  live(
    buying(fwb),
    ({ organizations }) => organizations && { canAdd: organizations.canAdd, blocked: organizations.blocked },
    (sale) => (sale ? [group('A new organization', undefined, forTeams(fwb.cloudAdd, sale))] : []),
  )

const forTeams = (cloudAdd, { canAdd, blocked }) =>
  canAdd
    ? entry(
        '',
        'Create organization',
        async (to) => {
          const { outcome, blocked } = await cloudAdd.organization(to.name, chosen(to.color))
          if (outcome !== 'added') throw new Error(NOT_MADE[blocked ?? outcome] ?? TRY_LATER)
          return 'It is being set up. Once it is ready, it stands among your places.'
        },
        { name: 'Name', color: color() },
        { about: 'Your Team plan pays for it.' },
      )
    : fact(NOT_MADE[blocked] ?? NOT_MADE.off)
