import { attempt } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { openForm } from '../shared/open-form.js'
import { ask } from '../shared/server.js'

/** What the person may change about a bot: its name, where it lives, and whether it stands in the list. */
export async function changeBot({ bot, changed }) {
  const { placeMove } = globalThis.fwb ?? {}
  const where = placeMove && !bot.defaultBot && !bot.chiefOfStaff ? whereItLives(bot, placeMove) : undefined
  // Nothing jumps then. A server that doesn't answer holds nobody up.
  await Promise.race([where?.known, new Promise((done) => setTimeout(done, 500))])
  const name = h('input', {
    name: 'name',
    value: bot.name,
    required: true,
    maxlength: 80,
    autocomplete: 'off',
    dir: 'auto',
  })
  async function save(change) {
    await ask(`PATCH /api/bots/${encodeURIComponent(bot.id)}`, change)
    const place = change.hidden ? '' : where?.chosen()
    if (place) await placeMove.start(bot.id, place)
  }
  const fields = [h('label', {}, 'Name', name), where?.element]
  openForm('Change this bot', fields, 'Save', () => save({ name: name.value }), {
    done: changed,
    beside: { label: 'Archive', run: () => save({ hidden: true }) },
    note: 'An archived bot leaves the list. You can bring it back in Settings, “Where your bots live”.',
  })
  name.select()
}

/** Why a bot can't move to a server now. */
const CANT = { offline: 'can’t be reached', shared: 'others use it, too', update: 'needs an update' }

/** The servers of the person's own that it could move to. Empty while there are none. */
function whereItLives(bot, placeMove) {
  const element = h('div', { class: 'live' })
  const menu = h('select', { name: 'place', onchange: tell }, h('option', { value: '' }, 'This computer'))
  const about = h('p', { class: 'soft', role: 'status' })
  async function look() {
    const { value: { places = [] } = {} } = await attempt(() => placeMove.state())
    const option = ({ key, name, state }) =>
      h('option', { value: key, disabled: state !== 'ready' }, CANT[state] ? `${name}: ${CANT[state]}` : name)
    menu.append(...places.map(option))
    if (places.length) element.append(h('label', {}, 'Where it lives', menu), about)
  }
  async function tell() {
    const { value: place } = menu
    about.textContent = place ? 'It moves there with all that it knows. You can bring it back.' : ''
    const { value: facts } = await attempt(() => place && placeMove.facts(bot.id, place))
    if (!facts || menu.value !== place) return
    const { ai, folder } = facts
    if (ai) about.append(` ${ai.name}, which it thinks with, isn’t set up there.`)
    if (folder) about.append(` The folder that it works in, ${folder}, stays here.`)
  }
  return { element, known: look(), chosen: () => menu.value }
}
