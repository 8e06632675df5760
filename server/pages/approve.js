import { h } from './shared/elements.js'
import { ask } from './shared/server.js'

/** Here the person lets a computer act for them, or refuses. */
const { code = '', next, ...wanted } = Object.fromEntries(new URLSearchParams(location.search))
const route = `${location.pathname}/device`
const computer = await ask(`GET ${route}?code=${encodeURIComponent(code)}`).catch(() => undefined)

const line = h('p', { class: 'soft', role: 'status' })
const email = h('input', { name: 'email', type: 'email', required: true, autocomplete: 'email' })
const form = h(
  'form',
  {
    onsubmit(event) {
      event.preventDefault()
      answer({ email: email.value }, `Signed in on ${computer.name}`, 'Go back to the app. You can close this page.')
    },
  },
  h('label', {}, 'Your account’s e-mail address', email),
  h('button', {}, 'Approve'),
  h(
    'button',
    { type: 'button', class: 'quiet', onclick: () => answer({}, 'Refused', 'You can close this page.') },
    'Refuse',
  ),
)
/** It has run out, or was answered in another tab. */
const GONE = ['This code is no longer good', 'Start again in the app.']
const title = h('h1', { dir: 'auto' }, computer ? `Sign in on ${computer.name}?` : GONE[0])
line.textContent = computer ? `The app there shows the code ${code}.` : GONE[1]
document.getElementById('root').append(h('main', { class: 'door' }, title, line, ...(computer ? [form] : [])))
email.focus()

async function answer(decision, ...came) {
  // Many people click twice.
  if (form.inert) return
  form.inert = true
  try {
    await ask(`POST ${route}`, { code, ...wanted, ...decision })
    if (next === 'checkout' && decision.email) return location.assign(`/cloud?${new URLSearchParams(wanted)}`)
    end(...came)
  } catch ({ status, message }) {
    if (status === 404) return end(...GONE)
    form.inert = false
    line.textContent = `That didn’t work. ${message}`
  }
}

function end(came, todo) {
  form.remove()
  title.textContent = came
  line.textContent = todo
}
