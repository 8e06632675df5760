import { action, fact, group } from './shared/controls.js'
import { h } from './shared/elements.js'
import { ask } from './shared/server.js'

/** Who runs an organization sees here which computers are signed in with it. */
const root = document.getElementById('root')
const MODES = { required: 'For everybody', available: 'For whoever wants it', off: 'Off' }
await show()

async function show() {
  const { name, computers, packages } = await ask('GET /computers')
  const rows = computers.map((computer) =>
    action(computer.name, 'Sign it out', () => ask(`DELETE /computers/${computer.id}`).then(show), {
      about: [computer.email, computer.appVersion && `Version ${computer.appVersion}`].filter(Boolean).join(' · '),
    }),
  )
  const published = packages.map(({ id, name, mode, version }) =>
    fact(`${name} ${version}`, MODES[mode], reports(id, computers).join(' · ')),
  )
  const content = h(
    'div',
    {},
    h('header', {}, h('h2', {}, name)),
    group('Packages', undefined, ...published),
    group('Computers', undefined, ...(rows.length ? rows : [fact('None is signed in')])),
  )
  root.replaceChildren(h('main', {}, h('section', { class: 'settings' }, content)))
}

/** What became of a package on each computer, in its own words. */
function reports(id, computers) {
  return computers.flatMap(({ name, packages }) =>
    packages
      .filter(({ packageId }) => packageId === id)
      .map(({ release, state, reason }) => `${name}: ${state} ${release}${reason ? ` (${reason})` : ''}`),
  )
}
