import { action, askAgain, choice, entry, fact, group, toggle } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { LENDS_THERE } from '../shared/move-there.js'
import { saved } from '../shared/new-workspace.js'
import { chosen, SWATCHES } from '../shared/swatches.js'

const { fwb } = globalThis

/** Only the service has the colour of a server that isn't connected here, and it takes no other. */
const isColored = ({ paint, opens }) => Boolean(paint && !paint.locked && opens)
/** Whether a place has more to it than being opened. */
export const hasMenu = (place) =>
  isColored(place) || ['profile', 'renames', 'makeHome', 'removable', 'pairs', 'ownNetwork'].some((one) => place[one])

/** Just what may be done to one place. `back` leads to where the person came from. */
export function menu({ place, connect, back }) {
  const { id, name, profile, forget } = place
  const { workspaces } = fwb
  const rename = (to) => (profile ? workspaces.local.edit(id, { name: to.name }) : workspaces.rename(id, to.name))
  /** The title above it is still the old one. */
  async function renamed(to) {
    saved(await rename(to))
    return 'Saved.'
  }
  const recolor = (color) =>
    profile ? workspaces.local.edit(id, { color: chosen(color) }) : workspaces.recolor(id, chosen(color))

  const rows = h('div', { class: 'live' })
  const showAll = () => rows.replaceChildren(...all)
  const asks = (question, about, yes, run) => () =>
    askAgain(rows, [action(question, yes, () => run().then(back), { about })], 'Leave all as it is', showAll)
  const removing = forget
    ? ['It keeps running, and its bots stay there. You can add it again with a link.', 'Yes, remove it']
    : ['It has ended, and is listed nowhere from then on.', 'Yes, remove it']

  const all = [
    place.pairs &&
      entry(
        'Connect to it',
        'Connect',
        ({ link }) => connect(link.trim()),
        { link: { label: 'The link that you made there', placeholder: 'https://' } },
        { about: 'It is signed in with your account. Its own Settings, “This place”, make a link.', main: true },
      ),
    place.ownNetwork && fact('Only its own network reaches it', '', 'It can’t be opened from here.'),
    (place.renames || profile) && entry('', 'Rename', renamed, { name: { label: 'Name', value: name } }),
    isColored(place) &&
      choice('Color', {
        options: SWATCHES,
        value: place.paint.swatch ?? 'slate',
        change: (color) => recolor(color).then(saved),
      }),
    place.together !== undefined &&
      toggle('Show the bots of all your places in one list', {
        read: () => place.together,
        change: workspaces.together,
      }),
    place.makeHome &&
      action(
        'Your bots can live there',
        'Move them…',
        asks(
          ['Move all your bots to ', own(name), '?'],
          `What they do there from then on can’t come back to this computer. ${LENDS_THERE}`,
          'Yes, move them',
          () => workspaces.makeHome(id),
        ),
      ),
    place.removable &&
      action(
        'You don’t need it any more',
        'Remove…',
        asks(['Remove ', own(name), '?'], ...removing, () => workspaces.remove(id).then(saved)),
      ),
    profile &&
      action(
        'With all its bots',
        'Move to the Trash…',
        asks(['Move ', own(name), ' to the Trash?'], 'Its bots and conversations go along.', 'Yes, move it', () =>
          workspaces.local.remove(id).then(saved),
        ),
      ),
  ].filter(Boolean)
  showAll()
  return all.length ? group(undefined, undefined, rows) : h('p', { class: 'soft' }, 'Nothing can be changed here.')
}
