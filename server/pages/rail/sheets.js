import { action, choice, entry, group, toggle } from '../shared/controls.js'
import { h, hears, own } from '../shared/elements.js'
import { newCloud, newOrganization } from '../shared/new-cloud.js'
import { newServer } from '../shared/new-server.js'
import { ABOUT, asked, makeWorkspace, saved } from '../shared/new-workspace.js'
import { byMail, inBrowser, NOT_BY_BROWSER, REFUSED, SIGNED_IN } from '../shared/sign-in.js'
import { chosen, SWATCHES } from '../shared/swatches.js'
import { line } from './circles.js'

const { fwb } = globalThis

/** Every place by name, and who is signed in. `email` is of an account that has to sign in anew. */
export const places = ({ state, open, side, show, email }) => [
  h('p', { class: 'soft' }, 'A place is where bots live and work: this computer, a server or a Cloud.'),
  placeList(state, open),
  Object.values(state.add).includes(true) &&
    h(
      'button',
      { class: 'line', onclick: () => show('add') },
      h('span', { class: 'place', 'aria-hidden': 'true' }, h('span', {}, '+')),
      h('span', { class: 'who' }, 'Add a place'),
    ),
  ...accounts(email),
  group(undefined, undefined, toggle('Keep them at the side', { read: side.kept, change: side.keep })),
]

/** What few people need stands folded below the rest. */
const folded = (title, open, ...content) => h('details', { name: 'more', open }, h('summary', {}, title), ...content)

const signIn = (title, about, email) =>
  folded(
    title,
    email !== undefined,
    group(
      undefined,
      about,
      inBrowser(async () => {
        const { outcome, code } = await fwb.accounts.addBrowser()
        if (outcome !== 'browser') throw new Error(NOT_BY_BROWSER)
        return `Your browser asks whether this is you. The page there shows ${code}.`
      }),
      byMail({ start: fwb.accounts.addStart, verify: fwb.accounts.addVerify, email }),
    ),
  )

/** Drawn again when accounts or places come and go. */
function placeList(state, open) {
  const list = h('ul')
  const draw = (now) =>
    list.replaceChildren(
      ...now.places.map((place) => h('li', {}, line(place, { ...now, onclick: () => open(place.id) }))),
    )
  hears(list, fwb.workspaces.onChanged, async () => draw(await fwb.workspaces.places()))
  draw(state)
  return list
}

/** The account in use, drawn again when another takes its place, and signing in to one more. */
function accounts(email) {
  const now = h('div')
  const more = h('div')
  let added
  let signedIn
  const draw = async () => {
    const [{ active }, ended] = await Promise.all([fwb.accounts.list(), fwb.accounts.addResult()])
    added = ended ?? added
    now.replaceChildren(
      ...(added ? [h('p', { role: 'status' }, SIGNED_IN[added.outcome] ?? REFUSED[added.outcome])] : []),
      ...(active
        ? [
            group(
              undefined,
              undefined,
              action(own(active.email), 'Sign out', () => fwb.accounts.signOut(active.id), {
                about: active.signIn ? 'Its sign-in has ended' : 'Signed in',
              }),
            ),
          ]
        : []),
    )
    // What somebody is filling in stays.
    if (signedIn === Boolean(active) && !ended) return
    signedIn = Boolean(active)
    const title = email ? `Sign in again as ${email}` : signedIn ? 'Another account' : 'Sign in to Zelk Cloud'
    more.replaceChildren(signIn(title, signedIn && !email ? 'The one in use stays signed in.' : undefined, email))
  }
  hears(now, fwb.accounts.onChanged, draw)
  draw()
  return [now, more]
}

/** Just what may be done to one place. */
export function menu({ place }) {
  const { id, name, profile, renames, removable, forget, paint } = place
  const colored = paint && !paint.locked
  const { workspaces } = fwb
  const rename = (to) => (profile ? workspaces.local.edit(id, { name: to.name }) : workspaces.rename(id, to.name))
  const recolor = (color) =>
    profile ? workspaces.local.edit(id, { color: chosen(color) }) : workspaces.recolor(id, chosen(color))
  const rows = [
    (renames || profile) &&
      entry('', 'Rename', (to) => rename(to).then(saved), { name: { label: 'Name', value: name } }),
    colored &&
      choice('Color', {
        options: SWATCHES,
        value: paint.swatch ?? 'slate',
        change: (color) => recolor(color).then(saved),
      }),
    removable &&
      action(forget ? 'Forget on this computer' : 'Take off the list', 'Remove', () =>
        workspaces.remove(id).then(saved),
      ),
    profile && action('With all its bots', 'Move to the Trash', () => workspaces.local.remove(id).then(saved)),
  ].filter(Boolean)
  return [
    h('h2', {}, own(name)),
    rows.length ? group(undefined, undefined, ...rows) : h('p', { class: 'soft' }, 'Nothing can be changed here.'),
  ]
}

/** The person's other computers may have a server each. */
const nearby = ({ dnsName, online }) => (online && dnsName ? dnsName : [])

/** What ＋ offers: a server first, and all else folded below. */
export async function add({ state: { add: may }, close, show }) {
  const { cloudAdd, workspaces } = fwb
  const view = may.cloud ? await cloudAdd.state() : {}
  const clouds = newCloud(cloudAdd, view)
  return [
    may.link &&
      group(
        undefined,
        undefined,
        newServer(async (link) => ((await workspaces.add('link', link)) ? close() : 'It was not connected.'), {
          main: true,
          suggestions: workspaces.tailscalePeers().then(({ peers }) => peers.flatMap(nearby)),
        }),
      ),
    may.local &&
      folded(
        'A workspace on this computer',
        !may.link,
        group(
          undefined,
          ABOUT,
          entry('', 'Make it', (given) => makeWorkspace(fwb, given).then(() => onceOpen(close)), asked),
        ),
      ),
    clouds.length > 0 && folded('A Cloud', false, ...clouds),
    may.organization && folded('An organization', false, newOrganization(cloudAdd)),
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
