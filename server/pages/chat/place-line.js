import { operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { signIn } from '../shared/sign-in.js'

/** What the app has to say about this place: why it is empty, or that the person is no longer in a team. */
export async function placeLine(fwb) {
  const { kind, name } = (await fwb.workspaces.line()) ?? {}
  if (kind === 'left') {
    const close = h('button', { class: 'quiet', onclick: () => line.remove() }, 'Close')
    const line = h('div', { class: 'once', role: 'status' }, h('p', {}, 'You are no longer in ', own(name), '.'), close)
    return line
  }
  if (kind !== 'clean') return ''
  const { status, message } = await fwb.cloudAccount.state()
  // It may wait here, signed in: its places are listed by its name.
  const [why, button] =
    status === 'connected'
      ? ['Your bots live on in the Cloud of another account of yours.', operation('Places', fwb.accountSheet.open)]
      : message === 'restore-failed'
        ? ['Your bots live on in your Cloud. Unlock your system’s keyring, and you are with them again a minute later.']
        : ['Your bots live on in your Cloud. Sign in to be with them again.', operation('Sign in', () => signIn(fwb))]
  return h('div', { role: 'status' }, h('p', {}, why), button)
}
