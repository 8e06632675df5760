import { group, live, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { newCloud, newOrganization } from '../shared/new-cloud.js'

const STATUS = {
  checkout: 'waits for its payment',
  setting_up: 'is being set up',
  ready: 'is ready',
  stopped: 'is stopped',
  payment_problem: 'has a payment problem',
  ended: 'has ended',
  offline: 'doesn’t answer',
}

/** The person's Clouds and organizations. */
export default async ({ fwb }) => {
  const { cloudAccount, cloudAdd } = fwb
  const add = await cloudAdd.state()
  return [
    group(
      'Your Clouds',
      add.signedIn ? undefined : 'Sign in under Account to see them.',
      live(
        cloudAccount,
        ({ clouds = [] }) => clouds.map(({ name, status }) => [name, STATUS[status]]),
        (clouds) => clouds.map(([name, status]) => h('p', {}, own(name), ` ${status}.`)),
      ),
      add.hasCloud && operation('Open My Cloud', () => cloudAccount.connectHome()),
      add.hasCloud && operation('Pair a phone there', () => cloudAccount.connectHomeForPhone()),
    ),
    ...newCloud(cloudAdd, add, 'app_settings'),
    add.organizations?.canAdd && newOrganization(cloudAdd),
  ]
}
