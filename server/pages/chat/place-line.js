import { live, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { oneAtATime } from '../shared/server.js'
import { signIn } from '../shared/sign-in.js'

/** How people are with their bots again, which live on in their Cloud. */
const WAYS = {
  'sign-in': (fwb) => [
    'Your bots live on in your Cloud. Sign in to be with them again.',
    operation('Sign in', () => signIn(fwb)),
  ],
  unlock: () => [
    'Your bots live on in your Cloud. Unlock your system’s keyring, and you are with them again a minute later.',
  ],
  // It may wait here, signed in: its places are listed by its name.
  places: (fwb) => [
    'Your bots live on in the Cloud of another account of yours.',
    operation('Places', fwb.accountSheet.open),
  ],
}

/** What the app has to say about this place: where the person's bots went, or that the person is no longer in a team. */
export async function placeLine(fwb) {
  const { kind, name } = (await fwb.workspaces.line()) ?? {}
  if (kind === 'left') {
    const close = h('button', { class: 'quiet', onclick: () => line.remove() }, 'Close')
    const line = h('div', { class: 'once', role: 'status' }, h('p', {}, 'You are no longer in ', own(name), '.'), close)
    return line
  }
  // Where people go on here while their bots are in their Cloud, those stand in the list until they sign out.
  const standsIn = kind === 'profile' && !name && (await fwb.cloudSendPage.keepHere()).moved
  if (kind !== 'clean' && !standsIn) return ''

  async function readWay() {
    const { status, message } = await fwb.cloudAccount.state()
    // What came of the button stays to be read.
    const isSignedOut = ['signed-out', 'connecting'].includes(status)
    // The keyring may ask the person first, and nobody knows yet who is signed in.
    if (message === 'restoring' || (standsIn && !isSignedOut)) return undefined
    if (message === 'restore-failed') return 'unlock'
    if (status !== 'connected') return 'sign-in'
    // With the account that the bots moved with, the app is about to open their Cloud.
    return (await fwb.cloudSendPage.keepHere()).shown ? undefined : 'places'
  }
  // Else an older answer could come last, and stay.
  const state = oneAtATime(readWay)
  const line = live(
    { state, onState: (run) => fwb.cloudAccount.onState(() => state().then(run, () => {})) },
    (way) => way,
    (way) => {
      if (!way) return []
      const [why, button] = WAYS[way](fwb)
      return [h('p', {}, why), button]
    },
  )
  line.role = 'status'
  return line
}
