import { group, operation } from './controls.js'
import { chosen, color } from './swatches.js'

const STATUS = {
  checkout: 'It waits for its payment in your browser.',
  setting_up: 'It is being set up.',
  ready: 'It is ready.',
  problem: 'Something is wrong with it. Your plan says what.',
}
const BLOCKED = {
  cap: 'You have as many Clouds as one account can have.',
  checkout_open: 'Another one still waits for its payment.',
  rate: 'You bought several just now. Try again later.',
  signups_closed: 'No further Cloud is sold now.',
}

/** Plans to choose from, by name and price. */
export const toChoose = (plans) =>
  Object.fromEntries(plans.map(({ tier, amount }) => [tier, `${tier}, $${amount / 100} a month`]))

/** Buying a further Cloud, and the one that is on its way. Nothing for somebody who isn't signed in. */
export function newCloud(cloudAdd, { signedIn, canAdd, blocked, count, offer, adding }, source) {
  if (!signedIn) return []
  const progress = adding?.progress === undefined ? '' : ` ${Math.round(adding.progress * 100)} % are done.`
  return [
    adding &&
      group(
        `“${adding.name}” is on its way`,
        `${STATUS[adding.status]}${progress}`,
        adding.link && operation('Reopen checkout', () => cloudAdd.reopen()),
        adding.link && operation('Copy link', () => cloudAdd.copyLink()),
        adding.status === 'ready' && operation('Open', () => cloudAdd.open()),
      ),
    group(
      'Another Cloud',
      canAdd ? 'You pay for it in your browser.' : (BLOCKED[blocked] ?? BLOCKED.signups_closed),
      canAdd
        ? operation('Continue to checkout', (to) => cloudAdd.start(to.tier, to.name, chosen(to.color), source), {
            tier: { label: 'Plan', options: toChoose(offer?.plans ?? []) },
            name: { label: 'Name', value: `Cloud ${count + 1}` },
            color: color(),
          })
        : operation('Tell me once I can', () => cloudAdd.interest()),
    ),
  ]
}

export const newOrganization = (cloudAdd) =>
  group(
    'A new organization',
    'Your Team plan pays for it.',
    operation('Create organization', (to) => cloudAdd.organization(to.name, chosen(to.color)), {
      name: 'Name',
      color: color(),
    }),
  )
