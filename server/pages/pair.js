import { h, own } from './shared/elements.js'
import { ask } from './shared/server.js'

/** Lets somebody in with a code: the one in the address, or the one that they type. */
const code = new URLSearchParams(location.hash.slice(1)).get('code')
// It works once, and nobody should find it in the history.
history.replaceState(null, '', location.pathname + location.search)

const trouble = h('p', { class: 'trouble', role: 'alert' })
const input = h('input', {
  name: 'code',
  required: true,
  autocomplete: 'one-time-code',
  spellcheck: 'false',
  placeholder: 'XXXX-XXXX-XXXX',
})
const button = h('button', {}, 'Sign in')
const form = h(
  'form',
  {
    onsubmit(event) {
      event.preventDefault()
      signIn(input.value)
    },
  },
  h('label', {}, 'Code', input),
  trouble,
  button,
)
const { rail, workspaces } = globalThis.fwb ?? {}
// The places at the side stay where they are.
rail?.drawsFrame()
/** Whoever has no code goes elsewhere. */
const elsewhere = h(
  'p',
  { class: 'buttons' },
  workspaces && h('button', { class: 'quiet', onclick: () => workspaces.menu() }, 'Places'),
)
const name = h('h1')
const line = h('p', { class: 'soft', role: 'status' })

const door = h('main', { class: 'door' }, name, line)
// Most people are on their way to the team before they would have read whose it is.
const signedIn = code && signIn(code)
const { label = 'this server' } = await ask('GET /.well-known/marlzelk/environment').catch(() => ({}))
name.append('Your team at ', own(label))
document.getElementById('root').append(door)
if (!signedIn) askForCode()

async function signIn(given) {
  line.textContent = 'Signing in…'
  trouble.textContent = ''
  button.disabled = true
  try {
    await ask('POST /api/auth/pair', {
      code: given.trim(),
      label: globalThis.fwb ? 'Marlzelk app' : 'A browser',
      cookie: true,
    })
    location.replace(next())
  } catch ({ status, message }) {
    trouble.textContent = status === 400 ? 'This code is mistyped, too old, or has been used.' : message
    askForCode()
  }
}

function askForCode() {
  line.textContent =
    'You are signed out here. Ask somebody who is signed in for a code: Settings, This place, Make a code.'
  door.append(form, elsewhere)
  button.disabled = false
  input.focus()
}

/** Where the person was going. Never another site, whatever the address says. */
function next() {
  const { searchParams } = new URL(location.href)
  const wanted = URL.parse(searchParams.get('next') ?? '/', location.origin)
  searchParams.delete('next')
  const page = wanted?.origin === location.origin ? wanted : new URL('/', location.origin)
  for (const [key, value] of searchParams) page.searchParams.set(key, value)
  return page.href
}
