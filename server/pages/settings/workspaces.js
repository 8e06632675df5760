import { group, operation, toggle } from '../shared/controls.js'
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

  const { environments } = await fwb.environments.state()
  const saved = Object.fromEntries(
    environments.map(({ id, name, origin, dataDir }) => [id, `${name} (${origin ?? dataDir})`]),
  )
  return [
    paint,
    await oneList(fwb.placesTogether, { servers: environments.some(({ origin }) => origin) }),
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
      .map(({ key, name, off }) =>
        toggle(name ?? 'My Cloud', { read: () => !off, change: (now) => list.setPlace(key, now).then(() => now) }),
      ),
  )
}
