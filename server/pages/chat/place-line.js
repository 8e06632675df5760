import { operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { signIn } from '../shared/sign-in.js'

/** What the app has to say about this place: why it is empty, or that the person is no longer in a team. */
export async function placeLine(fwb) {
  const { kind, name } = (await fwb.workspaces.line()) ?? {}
  if (kind === 'left') {
    const close = h('button', { class: 'quiet', onclick: () => line.remove() }, 'Close')
    const line = h('div', { role: 'status' }, h('p', {}, 'You are no longer in ', own(name), '.'), close)
    return line
  }
  if (kind !== 'clean') return ''
  const why = h('p', {}, 'Your bots live on in your Cloud. Sign in to be with them again.')
  return h(
    'div',
    { role: 'status' },
    why,
    operation('Sign in', () => signIn(fwb)),
  )
}
