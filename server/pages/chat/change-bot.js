import { attempt } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ask } from '../shared/server.js'

/** What the person may change about a bot: its name, and whether it stands in the list. */
export function changeBot({ bot, changed }) {
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const name = h('input', {
    name: 'name',
    value: bot.name,
    required: true,
    maxlength: 80,
    autocomplete: 'off',
    dir: 'auto',
  })
  async function save(change) {
    const { trouble: why } = await attempt(() => ask(`PATCH /api/bots/${encodeURIComponent(bot.id)}`, change))
    if (why) return trouble.replaceChildren(why)
    dialog.close()
    changed()
  }
  const dialog = h(
    'dialog',
    { 'aria-labelledby': 'change-bot', onclose: () => dialog.remove() },
    h(
      'form',
      {
        onsubmit(event) {
          event.preventDefault()
          save({ name: name.value })
        },
      },
      h('h2', { id: 'change-bot' }, 'Change this bot'),
      h('label', {}, 'Name', name),
      trouble,
      h(
        'p',
        { class: 'buttons' },
        h('button', { type: 'button', class: 'quiet apart', onclick: () => save({ hidden: true }) }, 'Archive'),
        h('button', { type: 'button', class: 'quiet', onclick: () => dialog.close() }, 'Cancel'),
        h('button', {}, 'Save'),
      ),
      h('p', { class: 'soft' }, 'An archived bot leaves the list. You can bring it back in Settings.'),
    ),
  )
  // A double click asks once.
  if (document.querySelector('dialog')) return
  document.body.append(dialog)
  dialog.showModal()
  name.select()
}
