import { live, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { signIn } from '../shared/sign-in.js'

/** What the app has to say about this place: where the person's bots went, or that the person is no longer in a team. */
export async function placeLine(fwb) {
  const { kind, name } = (await fwb.workspaces.line()) ?? {}
  if (kind === 'left') {
    const close = h('button', { class: 'quiet', onclick: () => line.remove() }, 'Close')
    const line = h('div', { class: 'once', role: 'status' }, h('p', {}, 'You are no longer in ', own(name), '.'), close)
    return line
  }
  const isClean = kind === 'clean'
  // Where people go on here while their bots are in their Cloud, those stand in the list until they sign out.
  const standsIn = kind === 'profile' && !name && (await fwb.cloudSendPage.keepHere()).moved
  if (!isClean && !standsIn) return ''
  const line = live(
    fwb.cloudAccount,
    // What came of the button stays to be read.
    ({ status, message }) => ({
      status: status === 'connecting' ? 'signed-out' : status,
      isLocked: message === 'restore-failed',
    }),
    ({ status, isLocked }) => {
      if (!isClean && status !== 'signed-out') return []
      // It may wait here, signed in: its places are listed by its name.
      const [why, button] =
        status === 'connected'
          ? ['Your bots live on in the Cloud of another account of yours.', operation('Places', fwb.accountSheet.open)]
          : isLocked
            ? [
                'Your bots live on in your Cloud. Unlock your system’s keyring, and you are with them again a minute later.',
              ]
            : [
                'Your bots live on in your Cloud. Sign in to be with them again.',
                operation('Sign in', () => signIn(fwb)),
              ]
      return [h('p', {}, why), button]
    },
  )
  line.role = 'status'
  return line
}
