import { group, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { chosen, color } from '../shared/swatches.js'
import { line } from './circles.js'

const { fwb } = globalThis

/** Who is signed in, and every place by name. `email` is of an account that has to sign in anew. */
export const places = ({ state, open, fold, email = '' }) => [
  placeList(state, open),
  account(),
  group(
    email ? `Sign in again as ${email}` : 'Another account',
    'The one in use stays signed in.',
    operation('Send a code', (to) => fwb.accounts.addStart(to.email), {
      email: { label: 'E-mail', type: 'email', value: email },
    }),
    operation('Sign in', ({ code }) => fwb.accounts.addVerify(code), { code: 'Code' }),
    operation('Sign in with the browser', () => fwb.accounts.addBrowser()),
  ),
  // The strip then stands beside the page, as it does where places are shown all the time.
  h('p', { class: 'buttons' }, h('button', { class: 'quiet', onclick: fold }, 'Keep them at the side')),
]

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

/** How a sign-in in the browser ended. */
const ADDED = {
  switched: 'Signed in.',
  added: 'Signed in. It can be used once your bots have moved.',
  already: 'That account is in use already.',
  failed: 'That account could not be signed in. Please try again.',
}

/** The account in use, drawn again when another takes its place. */
function account() {
  const now = h('div')
  let added
  const draw = async () => {
    const [{ active }, ended] = await Promise.all([fwb.accounts.list(), fwb.accounts.addResult()])
    added = ended ?? added
    now.replaceChildren(
      ...(added ? [h('p', { role: 'status' }, ADDED[added.outcome])] : []),
      active
        ? group(
            active.email,
            active.signIn ? 'Its sign-in has ended.' : 'In use now.',
            operation('Sign out', () => fwb.accounts.signOut(active.id)),
          )
        : h('p', { class: 'soft' }, 'Nobody is signed in.'),
    )
  }
  const off = fwb.accounts.onChanged(() => (now.isConnected ? draw() : off()))
  draw()
  return now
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
export async function add({ state: { add: may }, show }) {
  const { cloudAdd, workspaces } = fwb
  const view = may.cloud ? await cloudAdd.state() : {}
  const { plans = [] } = view.offer ?? {}
  const { adding } = view
  return [
    may.link &&
      group(
        'A server of your own',
        undefined,
        operation('Look', ({ address, code }) => workspaces.probe(address, code), { address: 'Address', code: 'Code' }),
        operation('Connect', ({ link }) => workspaces.add('link', link), { link: 'Link' }),
        may.address && operation('Type its address in Settings', () => workspaces.add('address')),
      ),
    may.local &&
      group(
        'A workspace on this computer',
        undefined,
        operation('Make it', ({ name, color }) => workspaces.local.create(name, chosen(color)), {
          name: 'Name',
          color: color(),
        }),
      ),
    adding &&
      group(
        `“${adding.name}” is on its way`,
        `${adding.status}${adding.progress === undefined ? '' : `, ${Math.round(adding.progress * 100)} %`}`,
        adding.link && operation('Reopen checkout', () => cloudAdd.reopen()),
        adding.link && operation('Copy link', () => cloudAdd.copyLink()),
        adding.status === 'ready' && operation('Open', () => cloudAdd.open()),
      ),
    view.signedIn &&
      group(
        'Another Cloud',
        view.canAdd ? undefined : 'No further Cloud can be bought now.',
        view.canAdd
          ? operation('Continue to checkout', ({ tier, name, color }) => cloudAdd.start(tier, name, color), {
              tier: { label: 'Plan', options: Object.fromEntries(plans.map(({ tier }) => [tier, tier])) },
              name: { label: 'Name', value: `Cloud ${view.count + 1}` },
              color: color(),
            })
          : operation('Tell me once I can', () => cloudAdd.interest()),
      ),
    may.organization &&
      group(
        'A new organization',
        undefined,
        operation('Create organization', ({ name, color }) => cloudAdd.organization(name, color), {
          name: 'Name',
          color: color(),
        }),
      ),
    may.account &&
      h('p', { class: 'buttons' }, h('button', { class: 'quiet', onclick: () => show('places') }, 'Another account')),
  ]
}
