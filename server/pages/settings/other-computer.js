import { action, entry, group } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { closesForAMoment } from '../shared/moment.js'
import { disconnect } from '../shared/other-computer.js'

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
    const there = await remoteClient.pair(address, code.replace(/\s/g, ''))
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
