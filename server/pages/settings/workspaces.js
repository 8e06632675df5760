import { action, entry, fact, group, live } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { day } from '../shared/figures.js'
import { newServer } from '../shared/new-server.js'
import { ABOUT, asked, makeWorkspace } from '../shared/new-workspace.js'
import { newServerOverSsh } from './over-ssh.js'
import { ownPlaces } from './own-places.js'
import { placeColor, toOthers } from './this-place.js'

/** Only this computer's page learns what other places there are. */
export default async ({ fwb }) => {
  const { workspaces, environments } = fwb
  const [{ environments: saved }, { hasCloud }, { profile }] = await Promise.all([
    environments.state(),
    fwb.cloudAdd.state(),
    workspaces.state(),
  ])
  const { area, draw } = ownPlaces(fwb)
  await draw()
  return [
    group(
      undefined,
      'A place is where bots live and work: this computer, a server or a Cloud.',
      placesHere(workspaces),
      fwb.cloudAccount && clouds(fwb.cloudAccount),
      area,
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
      entry('A workspace on this computer', 'Make it', (given) => makeWorkspace(fwb, given), asked, { about: ABOUT }),
    ),
    newServerOverSsh(fwb, draw),
    // A workspace has its own among all places.
    !profile && (await placeColor(fwb)),
  ]
}

/** This computer and the workspaces on it. */
const placesHere = ({ places, open, onChanged }) =>
  live(
    { state: places, onState: (hear) => onChanged(async () => hear(await places())) },
    (found) => found.places,
    (all) => all.map((place) => here(place, () => open(place.id).then(() => ''))),
  )
function here({ name, named, active, settling }, open) {
  const about = named && 'A workspace on this computer'
  if (active) return fact(own(name), 'On screen', about)
  const waits = settling !== undefined && `Opens once ${settling || 'a bot'} has finished`
  return action(own(name), 'Open', open, { about: waits || about })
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
    ({ clouds = [] }) => clouds.map(({ name, status, teamId, deleteAfter }) => ({ name, status, teamId, deleteAfter })),
    (all) => all.map(cloud),
  )
function cloud({ name, status, teamId, deleteAfter }) {
  const kind = teamId ? 'Team' : 'Cloud'
  return fact(name, STATUS[status], deleteAfter ? `What is in it is deleted on ${day(deleteAfter)}.` : kind)
}

/** It finds the bots in My Cloud, which is there when this computer is off. */
const phone = ({ cloudAccount }) =>
  action('My Cloud on your phone', 'Connect…', () => cloudAccount.connectHomeForPhone().then(() => ''))
