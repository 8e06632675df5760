import { action, entry, fact, group, live } from '../shared/controls.js'
import { newServer } from '../shared/new-server.js'
import { newServerOverSsh, serversOverSsh } from './over-ssh.js'
import { savedServers } from './saved-servers.js'
import { placeColor, toOthers } from './this-place.js'

/** Only this computer's page learns what other places there are. */
export default async ({ fwb, again }) => {
  const { workspaces, environments } = fwb
  const [{ environments: saved }, { hasCloud }] = await Promise.all([environments.state(), fwb.cloudAdd.state()])
  const behindSsh = saved.filter(({ ssh }) => ssh)
  const servers = saved.filter((place) => isOwn(place) && place.origin)
  return [
    group(
      undefined,
      'A place is where bots live and work: this computer, a server or a Cloud.',
      fact('This computer', 'On screen'),
      fwb.cloudAccount && clouds(fwb.cloudAccount),
      ...saved.filter(isOwn).map(({ id, name, origin, ssh, dataDir }) => {
        const where = ssh?.target ?? (origin ? new URL(origin).host : dataDir)
        return action(name, 'Forget', () => environments.forget(id).then(again), { about: where !== name && where })
      }),
      saved.length > 0 && toOthers(fwb),
      hasCloud && phone(fwb),
    ),
    servers.length > 0 && savedServers(environments, servers),
    behindSsh.length > 0 && serversOverSsh(fwb.serverInstall, behindSsh, again),
    group(
      'Add a place',
      undefined,
      newServer(
        async (link, { lends }) => {
          await fwb.lendComputer.wish(link, lends !== undefined)
          return environments.addFromLink(link)
        },
        { asked: { lends: { label: 'If it is mine alone, its bots may use this computer', type: 'checkbox' } } },
      ),
      entry(
        'A workspace on this computer',
        'Make it',
        ({ name }) => workspaces.local.create(name),
        { name: 'Name' },
        { about: 'It has bots and conversations of its own, as for work and for home.' },
      ),
    ),
    await newServerOverSsh(fwb.serverInstall, again),
    await placeColor(fwb),
  ]
}

/** Clouds and teams come and go with the person's account. */
const isOwn = ({ home, cloud, team }) => !home && !cloud && !team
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
