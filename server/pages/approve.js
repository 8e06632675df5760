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
const title = h('h1', { dir: 'auto' }, computer ? `Sign in on ${computer.name}?` : 'This code is no longer good')
line.textContent = computer ? `The app there shows the code ${code}.` : 'Start again in the app.'
document.getElementById('root').append(h('main', { class: 'door' }, title, line, ...(computer ? [form] : [])))
email.focus()

async function answer(decision, came, todo) {
  try {
    await ask(`POST ${route}`, { code, ...wanted, ...decision })
    if (next === 'checkout' && decision.email) return location.assign(`/cloud?${new URLSearchParams(wanted)}`)
    form.remove()
    title.textContent = came
    line.textContent = todo
  } catch (error) {
    line.textContent = `That didn’t work: ${error.message}.`
  }
}
