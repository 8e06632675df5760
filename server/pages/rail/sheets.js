import { group, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { newCloud, newOrganization } from '../shared/new-cloud.js'
import { byMail, REFUSED, SIGNED_IN } from '../shared/sign-in.js'
import { chosen, color } from '../shared/swatches.js'
import { line } from './circles.js'

const { fwb } = globalThis

/** Who is signed in, and every place by name. `email` is of an account that has to sign in anew. */
export const places = ({ state, open, fold, show, email }) => [
  placeList(state, open),
  ...accounts(email),
  h(
    'p',
    { class: 'buttons' },
    Object.values(state.add).includes(true) &&
      h('button', { class: 'quiet', onclick: () => show('add') }, 'Add a place'),
    // The strip then stands beside the page, as it does where places are shown all the time.
    h('button', { class: 'quiet', onclick: fold }, 'Keep them at the side'),
  ),
]

const signIn = (title, about, email) =>
  group(
    title,
    about,
    operation('Sign in with the browser', async () => {
      const { outcome, code } = await fwb.accounts.addBrowser()
      if (outcome !== 'browser') throw new Error(REFUSED.failed)
      return `Approve this computer in your browser. The page there shows ${code}.`
    }),
    ...byMail({ start: fwb.accounts.addStart, verify: fwb.accounts.addVerify, email }),
  )

/** Drawn again when accounts or places come and go. */
function placeList(state, open) {
  const list = h('ul')
  const draw = (now) =>
    list.replaceChildren(
      ...now.places.map((place) => h('li', {}, line(place, { ...now, onclick: () => open(place.id) }))),
    )
  const off = fwb.workspaces.onChanged(async () => (list.isConnected ? draw(await fwb.workspaces.places()) : off()))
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
              active.email,
              active.signIn ? 'Its sign-in has ended.' : 'In use now.',
              operation('Sign out', () => fwb.accounts.signOut(active.id)),
            ),
          ]
        : []),
    )
    // What somebody is filling in stays.
    if (signedIn === Boolean(active) && !ended) return
    signedIn = Boolean(active)
    const title = email ? `Sign in again as ${email}` : signedIn ? 'Another account' : 'Sign in to Zelk Cloud'
    more.replaceChildren(signIn(title, signedIn && 'The one in use stays signed in.', email))
  }
  const off = fwb.accounts.onChanged(() => (now.isConnected ? draw() : off()))
  draw()
  return [now, more]
}

/** Just what may be done to one place. */
export function menu({ place }) {
  const { id, name, profile, renames, removable, forget, paint } = place
  const colored = paint && !paint.locked
  const { workspaces } = fwb
  const named = { name: { label: 'Name', value: name } }
  return [
    h('h2', {}, own(name)),
    renames && operation('Rename', (to) => workspaces.rename(id, to.name), named),
    profile && operation('Rename', (to) => workspaces.local.edit(id, { name: to.name }), named),
    colored &&
      operation(
        'Change',
        ({ color }) =>
          profile
            ? workspaces.local.edit(id, { color: chosen(color) })
            : workspaces.recolor(id, chosen(color)).then(({ outcome }) => ({ outcome })),
        { color: color(paint.swatch) },
      ),
    removable && operation(forget ? 'Forget on this computer' : 'Remove from list', () => workspaces.remove(id)),
    profile && operation('Move to the Trash', () => workspaces.local.remove(id)),
    !(renames || removable || profile || colored) && h('p', { class: 'soft' }, 'Nothing can be changed here.'),
  ]
}

/** What ＋ offers. */
export async function add({ state: { add: may }, close, show }) {
  const { cloudAdd, workspaces } = fwb
  const view = may.cloud ? await cloudAdd.state() : {}
  return [
    may.link &&
      group(
        'A server of your own',
        'It has a link for whoever signs in, and opens as soon as you are in.',
        operation(
          'Connect',
          async ({ link }) => ((await workspaces.add('link', link)) ? close() : 'It was not connected.'),
          { link: 'Link' },
        ),
        operation('Does it answer?', ({ address, code }) => workspaces.probe(address, code), {
          address: 'Or its address',
          code: 'and a code',
        }),
        may.address && operation('Type its address in Settings', () => workspaces.add('address').then(close)),
      ),
    may.local &&
      group(
        'A workspace on this computer',
        undefined,
        operation(
          'Make it',
          async ({ name, color }) => {
            const made = await workspaces.local.create(name, chosen(color))
            if (made.outcome === 'made') onceOpen(close)
            return made
          },
          { name: 'Name', color: color() },
        ),
      ),
    ...newCloud(cloudAdd, view),
    may.organization && newOrganization(cloudAdd),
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
