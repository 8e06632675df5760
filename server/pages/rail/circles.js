import { h, own, unseen } from '../shared/elements.js'

/** Why a server can't be used, by the desktop's word. */
const REACH = {
  'not-running': 'the app isn’t running there',
  'access-removed': 'this computer isn’t signed in there',
  'needs-update': 'runs an older release',
  'other-network': 'on a network that this computer isn’t on',
  'tailscale-off': 'Tailscale is off on this computer',
  'this-machine-only': 'its address works on that machine alone',
  'not-answering': 'doesn’t answer',
  'address-unknown': 'its address isn’t known here',
  certificate: 'its certificate wasn’t accepted',
  'something-else': 'another program answers there',
  insecure: 'its connection would be open to others',
  unreachable: 'can’t be reached',
}

/** How a place is, in words. */
function stateOf(place, switching) {
  const { active, progress, waiting, attention, ended, offline, reach, update, pairs, ownNetwork, settling, signIn } =
    place
  const opening = switching?.id === place.id && (switching.waking ? 'waking up' : 'opening')
  const words = [
    opening || (active && 'on screen'),
    waiting ? 'waits for its payment' : progress !== undefined && `being set up, ${Math.round(progress * 100)} %`,
    settling !== undefined && `opens once ${settling || 'a bot'} has finished`,
    attention && 'needs you',
    ended && 'has ended',
    signIn && 'its account has to sign in again',
    reach ? REACH[reach] : offline && 'out of reach',
    pairs && 'not connected to this app yet',
    ownNetwork && 'only on its own network',
    update && `can be updated to ${update.latest}`,
  ]
  return words.filter(Boolean).join(', ')
}

/** One place as a circle. Every state has a mark that doesn't rest on colour alone, and words. */
export function circle(place, { switching, ...listeners }) {
  const { name, color, active, progress, waiting, attention, ended, offline, update, email, signIn } = place
  const opening = switching?.id === place.id
  const state = stateOf(place, switching)
  const button = h(
    'button',
    {
      ...listeners,
      class: 'place',
      title: [state ? `${name}: ${state}` : name, email !== name && email].filter(Boolean).join('\n'),
      'data-id': place.id,
      'data-color': color ?? undefined,
      'data-opening': opening && (switching.waking ? 'waking' : 'yes'),
      'data-progress': waiting ? 'waiting' : progress !== undefined && 'making',
      'data-faded': Boolean(offline),
      'data-ended': Boolean(ended),
      // While another place opens, that one is marked.
      'aria-current': (switching ? opening : active) && 'page',
    },
    h('span', { 'aria-hidden': 'true' }, firstLetter(name)),
    unseen(state ? `${name}, ${state}` : name),
    (attention || signIn) && h('i', { class: 'needs', 'aria-hidden': 'true' }),
    update && h('i', { class: 'update', 'aria-hidden': 'true' }, '↑'),
  )
  if (progress !== undefined) button.style.setProperty('--progress', progress)
  return button
}

/** A place with its name and state beside it. */
export const line = (place, { switching, onclick }) => {
  const picture = circle(place, { switching })
  return h(
    'button',
    { class: 'line', onclick, autofocus: place.active },
    h('span', { class: 'place', 'data-color': place.color ?? undefined }, picture.firstChild),
    h(
      'span',
      { class: 'who' },
      h('b', {}, own(place.name)),
      h(
        'span',
        { class: 'soft' },
        [place.email !== place.name && place.email, beginning(stateOf(place, switching))].filter(Boolean).join(' · '),
      ),
    ),
  )
}

/** As a sentence begins. */
const beginning = (words) => words.charAt(0).toUpperCase() + words.slice(1)
const firstLetter = (name) => [...new Intl.Segmenter().segment(name)][0]?.segment.toLocaleUpperCase() ?? ''
