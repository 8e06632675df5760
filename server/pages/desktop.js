import { h } from './shared/elements.js'

/** Stands in for the desktop of a hosted computer: it shows the keys that reach it. */
const query = new URLSearchParams(location.search)
const keys = h('p', { role: 'status' }, 'Nothing was pressed yet.')
const heard = []
for (const kind of ['keydown', 'keyup'])
  addEventListener(kind, (event) => {
    event.preventDefault()
    heard.push(`${event.key} ${kind === 'keyup' ? 'let go' : 'pressed'}`)
    keys.textContent = heard.slice(-8).join(', ')
  })

async function fillScreen() {
  await navigator.keyboard.lock()
  await document.documentElement.requestFullscreen()
}

// The token is exchanged before the page is complete, and stays in no address.
if (query.has('token')) location.replace('/desktop')
else
  document
    .getElementById('root')
    .append(
      h(
        'main',
        { class: 'door' },
        h('h1', {}, 'A hosted computer'),
        keys,
        h(
          'p',
          { class: 'buttons' },
          h('a', { class: 'apart', href: 'https://help.example/' }, 'Help'),
          h('button', { onclick: fillScreen }, 'Full screen'),
        ),
      ),
    )
