import { action, entry, group, toggle } from '../shared/controls.js'
import { h, hears, unseen } from '../shared/elements.js'
import { comingCloud, furtherCloud, newOrganization } from '../shared/new-cloud.js'
import { newServer } from '../shared/new-server.js'
import { ABOUT, asked, makeWorkspace } from '../shared/new-workspace.js'
import { oneAtATime } from '../shared/server.js'
import { accounts, folded } from './accounts.js'
import { line } from './circles.js'
import { hasMenu, menu } from './place-menu.js'

const { fwb } = globalThis

/**
 * Every place by name, and who is signed in. `email` is of an account that has to sign in anew, and `why` says what kept a
 * place from opening.
 */
export const places = ({ state, open, side, show, email, why }) => [
  h('p', { class: 'soft' }, 'A place is where bots live and work: this computer, a server or a Cloud.'),
  ...placeList({ state, open, show, why }),
  Object.values(state.add).includes(true) &&
    h(
      'button',
      { class: 'line', onclick: () => show('add', { from: 'places' }) },
      h('span', { class: 'place', 'aria-hidden': 'true' }, h('span', {}, '+')),
      h('span', { class: 'who' }, 'Add a place'),
    ),
  ...accounts(email),
  group(undefined, undefined, toggle('Keep them at the side', { read: side.kept, change: side.keep })),
]

/** Drawn again when accounts or places come and go. */
function placeList({ state, open, show, why }) {
  const list = h('ul')
  const trouble = h('p', { class: 'trouble', role: 'alert' }, why)
  const showMenu = (place) => show('place', { place, from: 'places' })
  async function go(place) {
    trouble.textContent = ''
    trouble.textContent = (await (place.opens ? open : showMenu)(place)) ?? ''
  }
  const more = (place) =>
    h(
      'button',
      { class: 'more', title: 'More', onclick: () => showMenu(place) },
      h('span', { 'aria-hidden': 'true' }, '⋯'),
      unseen(`More about ${place.name}`),
    )
  function draw(now) {
    const row = (place) =>
      h('li', {}, line(place, { ...now, onclick: () => go(place) }), place.opens && hasMenu(place) && more(place))
    const keyboardAt = [...list.querySelectorAll('button')].indexOf(document.activeElement)
    list.replaceChildren(...now.places.map(row))
    list.querySelectorAll('button')[keyboardAt]?.focus()
  }
  const read = oneAtATime(async () => draw(await fwb.workspaces.places()))
  hears(list, fwb.workspaces.onChanged, read)
  draw(state)
  return [list, trouble]
}

/** What may be done to one place. */
export const place = (given) => menu({ ...given, connect: connecting(given.close) })

/** The app asks before it connects. Whoever says no has no need to be told. */
const connecting = (close) => async (link) => ((await fwb.workspaces.add('link', link)) ? close() : '')

/** The person's other computers may have a server each. */
const nearby = ({ dnsName, online }) => (online && dnsName ? dnsName : [])

/** What ＋ offers: a server first, and all else folded below. */
export function add({ state: { add: may }, close, show }) {
  const { workspaces } = fwb
  const toPlans = () => action('Your bots go on there while this computer is off', 'See the plans', seePlans)
  async function seePlans() {
    const [{ active }, { signedIn }] = await Promise.all([fwb.accounts.list(), fwb.cloudAdd.state()])
    // Nobody can say what they have before that.
    if (active?.signIn) return show('places', { email: active.email })
    if (active && !signedIn) throw new Error('The service doesn’t answer. Please try again later.')
    await workspaces.add('cloud')
    close()
  }
  async function make(given) {
    const made = await makeWorkspace(fwb, given)
    onceOpen(close)
    return made
  }
  return [
    comingCloud(fwb, { opened: close }),
    may.link &&
      group(
        undefined,
        undefined,
        newServer(connecting(close), {
          main: true,
          suggestions: workspaces.tailscalePeers().then(({ peers }) => peers.flatMap(nearby)),
        }),
      ),
    may.local &&
      folded('A workspace on this computer', !may.link, group(undefined, ABOUT, entry('', 'Make it', make, asked))),
    may.cloud && folded('A Cloud', false, furtherCloud(fwb, { first: () => [group(undefined, undefined, toPlans())] })),
    may.organization && folded('An organization', false, newOrganization(fwb)),
    may.account &&
      h('p', { class: 'buttons' }, h('button', { class: 'quiet', onclick: () => show('places') }, 'Another account')),
  ]
}

/** A new workspace opens by itself, under the sheet. What the person writes next is for it. */
function onceOpen(run) {
  let opens = false
  const off = fwb.workspaces.onChanged(async () => {
    const { switching } = await fwb.workspaces.places()
    opens ||= Boolean(switching)
    if (!opens || switching) return
    off()
    run()
  })
}
