import { group, operation, toggle } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { chosen, color } from '../shared/swatches.js'

export default async ({ fwb, again }) => {
  const menu = operation('Menu of places…', () => fwb.workspaces.menu())
  const look = await fwb.workspaces.look()
  const paint =
    look?.change &&
    group(
      'The color of this place',
      undefined,
      operation('Change', ({ color }) => fwb.workspaces.color(chosen(color)), { color: color(look.swatch) }),
    )
  // Only this computer's page learns what other places there are.
  if (!fwb.app.ownPage) return [group('Go to', undefined, menu), await oneList(fwb.placesTogether), paint]

  const [{ environments }, homes] = await Promise.all([fwb.environments.state(), fwb.workspaces.homeOffers()])
  const named = (places) =>
    Object.fromEntries(places.map(({ id, name, origin, dataDir }) => [id, `${name} (${origin ?? dataDir})`]))
  const saved = named(environments)
  return [
    paint,
    await oneList(fwb.placesTogether, { servers: environments.some(({ origin }) => origin) }),
    commandsBetween(fwb.placesTogether),
    group(
      'Your places',
      undefined,
      operation('Go there', ({ id }) => fwb.environments.switch(id), {
        id: { label: 'Place', options: { local: 'This computer', ...saved } },
      }),
      environments.length > 0 &&
        operation('Forget', ({ id }) => fwb.environments.forget(id).then(again), {
          id: { label: 'Place', options: saved },
        }),
      menu,
    ),
    group(
      'A server of your own',
      'Its address, or the link that it gives to somebody who signs in.',
      homes.length > 0 &&
        operation('Move all bots there', ({ id }) => fwb.workspaces.makeHome(id).then(() => 'They are on their way.'), {
          id: { label: 'Server', options: named(environments.filter(({ id }) => homes.includes(id))) },
        }),
      operation('Add', ({ link, name }) => fwb.environments.addFromLink(link, name || undefined), {
        link: 'Address or link',
        name: 'Name, if you like',
      }),
    ),
    group(
      'Workspaces on this computer',
      'Each has bots and conversations of its own.',
      operation('New workspace', ({ name }) => fwb.workspaces.local.create(name), { name: 'Name' }),
      operation('New folder', ({ name }) => fwb.environments.create(name), { name: 'Name' }),
    ),
  ]
}

/** The switch for all, and one for each place that the list holds. */
async function oneList(list, { servers = false } = {}) {
  const { available, on, places = [] } = (await list?.state().catch(() => undefined)) ?? {}
  if (!available && !servers) return undefined
  return group(
    'One list of bots',
    'Bots that live here and elsewhere stand side by side.',
    toggle(available ? 'This computer and My Cloud together' : 'This computer and your servers together', {
      read: () => on,
      change: async (now) => (await list.set(now)).on,
    }),
    ...places
      .filter(({ here }) => !here)
      .flatMap(({ key, name, off, link }) => [
        toggle(name ?? 'My Cloud', { read: () => !off, change: (now) => list.setPlace(key, now).then(() => now) }),
        link && h('p', { class: 'soft' }, linkInWords(link)),
      ]),
  )
}

/** How the bots of a server work together with those here and in My Cloud. */
function linkInWords({ link, cloud }) {
  if (link !== 'linked') return link ? `Not linked with this computer now (${link})` : 'Not linked yet'
  return `Linked with this computer${cloud === 'linked' ? ' and with My Cloud' : cloud ? ` (My Cloud: ${cloud})` : ''}`
}

/** Which place may run commands on which. It comes once the places have said so. */
function commandsBetween(list) {
  const place = h('div', { hidden: true })
  const read = async () => {
    const [{ places = [] }, rows] = await Promise.all([list.state(), list.commandsBetween()])
    if (rows.length > 0) place.replaceWith(commandSwitches(list, places, rows))
  }
  read().catch(() => {})
  return place
}

function commandSwitches(list, places, rows) {
  const nameOf = (wanted) => places.find(({ key }) => key === wanted)?.name ?? 'My Cloud'
  return group(
    'Commands between places',
    'Bots of one place can run commands on another, as you could there yourself.',
    ...rows.map(({ from, to, on, state }) =>
      toggle(`${nameOf(from)} may run commands on ${nameOf(to)}${state === 'ready' ? '' : ` (${state})`}`, {
        read: () => on,
        async change(now) {
          const rows = await list.setCommandsBetween(from, to, now)
          return rows.find((row) => row.from === from && row.to === to)?.on
        },
      }),
    ),
  )
}
