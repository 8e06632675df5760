import { attempt, group, live, looked, toggle } from '../shared/controls.js'
import { eachOf, h } from '../shared/elements.js'

/** How the list stands, as `live` takes it. */
function standing(list) {
  const state = () => list.state().catch(() => ({}))
  return { state, onState: (run) => list.onChanged(() => state().then(run)) }
}

/** The same for as long as somebody sees the element: nobody tells once bots of two places may work together. */
function watched(list, element) {
  const told = standing(list)
  return { state: told.state, onState: eachOf(looked(told.state, element).onState, told.onState) }
}

/** The switch for all, and one for each place that the list holds. `servers`: the person has saved some. */
export async function oneList(list, { servers }) {
  const { available, on } = (await list.state().catch(() => undefined)) ?? {}
  if (!available && !servers) return undefined
  // They come and go with the switch for all.
  const places = live(
    watched(list, () => places),
    ({ places = [] }) =>
      places.filter(({ here }) => !here).map(({ key, name, link }) => [key, name, link && linkInWords(link)]),
    (others) => others.map((place) => switchOf(place, list)),
  )
  return group(
    'The list of bots',
    undefined,
    toggle('Show the bots of all your places in one list', {
      about: available ? undefined : 'Those of your own servers, and of My Cloud once your bots live there.',
      read: () => on,
      async change(now) {
        const { on } = await list.set(now)
        if (now && !on) throw new Error('Sign in to your account first.')
        return on
      },
    }),
    places,
  )
}

const switchOf = ([key, name, about], list) =>
  toggle(name ?? 'My Cloud', {
    about,
    read: async () => !(await list.state()).places?.find((place) => place.key === key)?.off,
    change: (now) => list.setPlace(key, now).then(() => now),
  })

const AWAY = 'It can’t be reached now.'
const OLD = 'It has to be updated first.'
/** Why the bots of a server don't work together with those here. */
const WHY_NOT = {
  pairing: 'They soon will.',
  outdated: OLD,
  refused: 'It refused that.',
  'other-server': 'Another server answers at its address.',
  held: AWAY,
  'tunnel-down': AWAY,
  unreached: AWAY,
}

/** How the bots of a server work together with those here and in My Cloud. */
function linkInWords({ link, cloud }) {
  if (link !== 'linked') return `Its bots and yours don’t give each other work. ${WHY_NOT[link] ?? ''}`.trim()
  return `Its bots and yours give each other work${cloud === 'linked' ? ', also in My Cloud' : ''}.`
}

/** Which place may run commands on which, while their bots stand in one list. */
export const commandsBetween = (list) =>
  live(
    standing(list),
    ({ available, on }) => available && on,
    (isOn) => [isOn && askedCommands(list)],
  )

/** It comes once the places have said so. */
function askedCommands(list) {
  const place = h('div', { hidden: true })
  const read = async () => {
    const [{ places = [] }, rows] = await Promise.all([list.state(), list.commandsBetween()])
    if (rows.length > 0) place.replaceWith(commandSwitches(list, places, rows))
  }
  read().catch(() => {})
  return place
}

/** Why the place that keeps a switch didn't turn it. */
const NOT_TURNED = {
  asleep: 'My Cloud sleeps. Open it first.',
  outdated: OLD,
  refused: 'You are signed out there. Open it first.',
  unreached: AWAY,
}

function commandSwitches(list, places, rows) {
  const nameOf = (wanted) => places.find(({ key }) => key === wanted)?.name ?? 'My Cloud'
  return group(
    'Commands on other places',
    'Bots of one place can then do there whatever you can.',
    ...rows.map(({ from, to, on, state }) =>
      toggle(`From ${nameOf(from)} on ${nameOf(to)}`, {
        about: state === 'ready' ? undefined : 'Not possible now',
        read: () => on,
        async change(now) {
          const { value: rows, trouble } = await attempt(() => list.setCommandsBetween(from, to, now))
          if (trouble) throw new Error(NOT_TURNED[trouble] ?? trouble)
          return rows.find((row) => row.from === from && row.to === to)?.on
        },
      }),
    ),
  )
}
