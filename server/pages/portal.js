import { action, fact, group } from './shared/controls.js'
import { h } from './shared/elements.js'
import { ask } from './shared/server.js'

/** Who runs an organization sees here which computers are signed in with it. */
const root = document.getElementById('root')
await show()

async function show() {
  const { name, computers } = await ask('GET /computers')
  const rows = computers.map((computer) =>
    action(computer.name, 'Sign it out', () => ask(`DELETE /computers/${computer.id}`).then(show), {
      about: [computer.email, computer.appVersion && `Version ${computer.appVersion}`].filter(Boolean).join(' · '),
    }),
  )
  const content = h(
    'div',
    {},
    h('header', {}, h('h2', {}, name)),
    group('Computers', undefined, ...(rows.length ? rows : [fact('None is signed in')])),
  )
  root.replaceChildren(h('main', {}, h('section', { class: 'settings' }, content)))
}
