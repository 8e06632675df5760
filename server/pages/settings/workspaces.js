import { action, entry, fact, group, live } from '../shared/controls.js'
import { newServer } from '../shared/new-server.js'
import { newServerOverSsh } from './over-ssh.js'
import { ownPlaces } from './own-places.js'
import { placeColor, toOthers } from './this-place.js'

const NAMES = { name: 'A name has letters or digits.', taken: 'Another one has this name.' }

/** Only this computer's page learns what other places there are. */
export default async ({ fwb }) => {
  const { workspaces, environments } = fwb
  const [{ environments: saved }, { hasCloud }] = await Promise.all([environments.state(), fwb.cloudAdd.state()])
  const own = ownPlaces(fwb)
  await own.draw()
  return [
    group(
      undefined,
      'A place is where bots live and work: this computer, a server or a Cloud.',
      fact('This computer', 'On screen'),
      fwb.cloudAccount && clouds(fwb.cloudAccount),
      own.area,
      saved.length > 0 && toOthers(fwb),
      hasCloud && phone(fwb),
    ),
    group(
      'Add a place',
      undefined,
      newServer(
        async (link, { lends }) => {
          await fwb.lendComputer.wish(link, lends !== undefined)
          // Nothing is wrong if the person thinks better of it.
          await environments.addFromLink(link)
          return ''
        },
        { asked: { lends: { label: 'If it is mine alone, its bots may use this computer', type: 'checkbox' } } },
      ),
      entry(
        'A workspace on this computer',
        'Make it',
        async ({ name }) => {
          const { outcome } = await workspaces.local.create(name)
          if (outcome !== 'made') throw new Error(NAMES[outcome] ?? 'That didn’t work. Please try again later.')
          return ''
        },
        { name: 'Name' },
        { about: 'It has bots and conversations of its own, as for work and for home.' },
      ),
    ),
    newServerOverSsh(fwb, own.draw),
    await placeColor(fwb),
  ]
}

const STATUS = {
  checkout: 'Waits for its payment',
  setting_up: 'Being set up',
  ready: 'Ready',
  stopped: 'Stopped',
  payment_problem: 'Its payment has a problem',
  ended: 'Ended',
  offline: 'Doesn’t answer',
}
const clouds = (account) =>
  live(
    account,
    ({ clouds = [] }) => clouds.map(({ name, status, teamId }) => [name, STATUS[status], teamId ? 'Team' : 'Cloud']),
    (all) => all.map(([name, status, kind]) => fact(name, status, kind)),
  )

/** It finds the bots in My Cloud, which is there when this computer is off. */
const phone = ({ cloudAccount }) =>
  action('My Cloud on your phone', 'Connect…', () => cloudAccount.connectHomeForPhone())
