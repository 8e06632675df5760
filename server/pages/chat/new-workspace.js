import { attempt } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ABOUT, makeWorkspace } from '../shared/new-workspace.js'
import { SWATCHES } from '../shared/swatches.js'

/** Asks for the name of a new workspace on this computer, as the menu of places offers it. */
export function newWorkspace(fwb) {
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const dialog = h(
    'dialog',
    { 'aria-labelledby': 'new-workspace', onclose: () => dialog.remove() },
    h(
      'form',
      {
        async onsubmit(event) {
          event.preventDefault()
          const given = Object.fromEntries(new FormData(event.target))
          const { trouble: why } = await attempt(() => makeWorkspace(fwb, given))
          if (why) trouble.replaceChildren(why)
          else dialog.close()
        },
      },
      h('h2', { id: 'new-workspace' }, 'New workspace on this computer'),
      h('p', { class: 'soft' }, ABOUT),
      h('label', {}, 'Name', h('input', { name: 'name', required: true, autocomplete: 'off', dir: 'auto' })),
      h(
        'label',
        {},
        'Color',
        h(
          'select',
          { name: 'color' },
          Object.entries(SWATCHES).map(([value, text]) => h('option', { value }, text)),
        ),
      ),
      trouble,
      h(
        'p',
        { class: 'buttons' },
        h('button', { type: 'button', class: 'quiet', onclick: () => dialog.close() }, 'Cancel'),
        h('button', {}, 'Create'),
      ),
    ),
  )
  // A double click asks once.
  if (document.querySelector('dialog')) return
  document.body.append(dialog)
  dialog.showModal()
}
