import { action, attempt, entry, group } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { closesForAMoment } from '../shared/moment.js'
import { disconnect } from '../shared/other-computer.js'

const AWAY = 'That computer doesn’t answer. Look whether it is on, and both are online.'
/** By the desktop's own words. What the other computer says of a code is for the person already. */
const REASONS = {
  'Enter the Marlzelk HTTPS companion address or full Tailscale name ending in .ts.net':
    'That isn’t its whole address. Settings there, “Phone”, show it.',
  'Enter the six-digit code shown on the other computer': 'Its code has six digits.',
  'Could not reach the remote computer': AWAY,
  'The remote computer returned an invalid pairing response': AWAY,
}
const inWords = (trouble) => REASONS[trouble] ?? (/ HTTP \d+$/.test(trouble) ? AWAY : trouble)

/** This app can be another computer's window, for as long as the person likes. */
export async function otherComputer({ remoteClient }) {
  const { active, serverName } = await remoteClient.state()
  if (active)
    return group(
      undefined,
      undefined,
      action(['This app shows ', own(serverName)], 'Disconnect', () => disconnect(remoteClient), {
        about: 'The bots on this computer rest meanwhile.',
      }),
    )

  async function connect({ address, code }) {
    // It is shown in two halves.
    const { value: there, trouble } = await attempt(() => remoteClient.pair(address, code.replace(/\s/g, '')))
    if (trouble) throw new Error(inWords(trouble))
    const title = [own(there.serverName), ' opens here']
    closesForAMoment(title, 'The app closes for a moment and opens again with the bots there.')
  }
  return group(
    'Use another computer from here',
    'This app then shows the bots there, while those here rest.',
    entry(
      '',
      'Connect',
      connect,
      { address: 'Its address', code: 'Its code' },
      {
        about: 'That computer shows both in Settings, “Phone”.',
      },
    ),
  )
}
