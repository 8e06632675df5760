import { h } from '../shared/elements.js'
import { ask } from '../shared/server.js'

/** Asks for a name, and goes to the bot once it is there. */
export function newBot({ made }) {
  const trouble = h('p', { class: 'trouble', role: 'alert' })
  const dialog = h(
    'dialog',
    { 'aria-labelledby': 'new-bot', onclose: () => dialog.remove() },
    h(
      'form',
      {
        async onsubmit(event) {
          event.preventDefault()
          try {
            const { bot } = await ask('POST /api/bots', { name: new FormData(event.target).get('name') })
            dialog.close()
            made(bot)
          } catch (error) {
            trouble.textContent = error.message
          }
        },
      },
      h('h2', { id: 'new-bot' }, 'New bot'),
      h(
        'label',
        {},
        'Name',
        h('input', { name: 'name', required: true, maxlength: 80, autocomplete: 'off', dir: 'auto' }),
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
  document.body.append(dialog)
  dialog.showModal()
}
