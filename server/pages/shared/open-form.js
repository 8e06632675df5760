import { attempt } from './controls.js'
import { h } from './elements.js'

/**
 * Shows a form over the page. `run` does what the person has filled in, and `done` hears of it once the form has closed. Why
 * it didn't work stands in the form. `beside` is another button's label and what it does.
 */
export function openForm(title, fields, button, run, { done = () => {}, beside, note } = {}) {
  // A double click asks once.
  if (document.querySelector('dialog')) return
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  let isBusy = false
  /** A double click sends once. */
  async function send(work) {
    if (isBusy) return
    isBusy = true
    const { value, trouble: why } = await attempt(work)
    isBusy = false
    if (why) return trouble.replaceChildren(why)
    dialog.close()
    done(value)
  }
  const quiet = (label, onclick, more = '') => h('button', { type: 'button', class: `quiet${more}`, onclick }, label)
  const dialog = h(
    'dialog',
    { 'aria-label': title, onclose: () => dialog.remove() },
    h(
      'form',
      {
        onsubmit(event) {
          event.preventDefault()
          const given = Object.fromEntries(new FormData(event.target))
          send(() => run(given))
        },
      },
      h('h2', {}, title),
      fields,
      trouble,
      h(
        'p',
        { class: 'buttons' },
        beside && quiet(beside.label, () => send(beside.run), ' apart'),
        quiet('Cancel', () => dialog.close()),
        h('button', {}, button),
      ),
      note && h('p', { class: 'soft' }, note),
    ),
  )
  document.body.append(dialog)
  dialog.showModal()
}
