import { h } from './shared/elements.js'
import { ask, oneAtATime } from './shared/server.js'

/** One saved app, in a window of its own. */
const route = `/api/local-apps/${new URLSearchParams(location.search).get('id')}`
const root = document.getElementById('root')
const AGAIN_MS = 1000

const apps = {
  notes({ name, text = '' }) {
    const trouble = h('p', { class: 'trouble', role: 'alert' })
    // Without waiting for a pause: the window may close at any moment.
    const save = oneAtATime(() =>
      ask(`PATCH ${route}`, { text: page.value }).then(
        () => trouble.replaceChildren(),
        ({ status, message }) => {
          const why = `Not saved. ${message}`
          // Said once, however often it is tried.
          if (trouble.textContent !== why) trouble.replaceChildren(why)
          onceBack(save, status)
        },
      ),
    )
    const page = h('textarea', { 'aria-label': name, autofocus: true, dir: 'auto', oninput: save })
    page.value = text
    return [page, trouble]
  },
  clock() {
    const now = h('time')
    const tick = () => {
      now.textContent = new Date().toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
      setTimeout(tick, 60_000 - (Date.now() % 60_000))
    }
    tick()
    return [now]
  },
}

async function show() {
  try {
    const app = await ask(`GET ${route}`)
    document.title = app.name
    root.replaceChildren(...apps[app.kind](app))
    root.querySelector('textarea')?.focus()
  } catch ({ status, message }) {
    const why = status === 404 ? 'This app isn’t in the workspace that is open now.' : message
    if (root.textContent !== why) root.replaceChildren(h('p', { class: 'lost', role: 'alert' }, why))
    onceBack(show, status)
  }
}

let next
/** Its launcher opens that workspace, and brings this window back, which may be in front before the server is there. */
function onceBack(run, status) {
  clearTimeout(next)
  if (status && !document.hasFocus()) addEventListener('focus', run, { once: true })
  else next = setTimeout(run, AGAIN_MS)
}
void show()
