import { field } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ABOUT, asked, makeWorkspace } from '../shared/new-workspace.js'
import { openForm } from '../shared/open-form.js'

/** Asks for the name of a new workspace on this computer, as the menu of places offers it. */
export function newWorkspace(fwb) {
  const fields = [
    h('p', { class: 'soft' }, ABOUT),
    h('label', {}, 'Name', h('input', { name: 'name', required: true, autocomplete: 'off', dir: 'auto' })),
    field('color', asked.color),
  ]
  openForm('New workspace on this computer', fields, 'Create', (given) => makeWorkspace(fwb, given))
}
