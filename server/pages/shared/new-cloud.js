import { action, entry, fact, group } from './controls.js'
import { chosen, color } from './swatches.js'

const STATUS = {
  checkout: 'Waits for its payment in your browser',
  setting_up: 'Being set up',
  ready: 'Ready',
  problem: 'Something is wrong. Your plan says what.',
}
const BLOCKED = {
  cap: 'You have as many Clouds as one account can have.',
  checkout_open: 'Another one still waits for its payment.',
  rate: 'You bought several just now. Try again later.',
  signups_closed: 'No further Cloud is sold now.',
}

/** What came of a checkout. */
export function inWords({ outcome, blocked }) {
  if (outcome === 'opened') return 'Your browser goes on with it.'
  if (outcome === 'signing-in') return 'Your browser asks you to sign in first.'
  throw new Error(BLOCKED[blocked] ?? 'That didn’t work. Please try again later.')
}

/** The service has it in small letters. */
export const planName = (tier) => `${tier[0].toUpperCase()}${tier.slice(1)}`

/** Plans to choose from, by name and price. */
export const toChoose = (plans) =>
  Object.fromEntries(plans.map(({ tier, amount }) => [tier, `${planName(tier)}, $${amount / 100} a month`]))

/** Buying a further Cloud, and the one that is on its way. Nothing for somebody who isn't signed in. */
export function newCloud(cloudAdd, { signedIn, canAdd, blocked, count, offer, adding }, source) {
  if (!signedIn) return []
  const percent = adding?.progress === undefined ? '' : `, ${Math.round(adding.progress * 100)} %`
  return [
    adding &&
      group(
        adding.name,
        undefined,
        adding.status === 'ready'
          ? action(STATUS.ready, 'Open', () => cloudAdd.open())
          : fact('Your new Cloud', `${STATUS[adding.status]}${percent}`),
        adding.link && action('Pay for it', 'Reopen checkout', () => cloudAdd.reopen()),
        adding.link &&
          action('Or in another browser', 'Copy link', () =>
            cloudAdd.copyLink().then((done) => done !== false && 'Copied.'),
          ),
      ),
    group(
      'Another Cloud',
      canAdd ? 'You pay for it in your browser.' : undefined,
      canAdd
        ? entry(
            '',
            'Continue to checkout',
            (to) => cloudAdd.start(to.tier, to.name, chosen(to.color), source).then(inWords),
            {
              tier: { label: 'Plan', options: toChoose(offer?.plans ?? []) },
              name: { label: 'Name', value: `Cloud ${count + 1}` },
              color: color(),
            },
          )
        : action(BLOCKED[blocked] ?? BLOCKED.signups_closed, 'Tell me once I can', () =>
            cloudAdd.interest().then(() => 'You will hear of it.'),
          ),
    ),
  ]
}

export const newOrganization = (cloudAdd) =>
  group(
    'A new organization',
    'Your Team plan pays for it.',
    entry('', 'Create organization', (to) => cloudAdd.organization(to.name, chosen(to.color)), {
      name: 'Name',
      color: color(),
    }),
  )
