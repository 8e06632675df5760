import { action, group } from '../shared/controls.js'
import { h, hears } from '../shared/elements.js'

const STATES = {
  checking: 'Asking…',
  connected: 'Connected',
  reconnecting: 'Doesn’t answer just now. The app goes on trying.',
}
/** What is the matter, and what would help. */
const HELP = {
  'not-running': 'The app isn’t running there. Start it on that computer.',
  'access-removed': 'This computer isn’t signed in there. Open it, and sign in with a new code.',
  'needs-update': 'Connected, but it runs an older release. Look for its update under “Updates”.',
  'other-network': 'It is on a network that this computer isn’t on. Join that one.',
  'tailscale-off': 'Tailscale is off on this computer. Turn it on.',
  'this-machine-only': 'Its address works on that machine alone. Add it again with the one that others see.',
  'not-answering': 'Nothing answers at its address. Look whether that computer is on, and on the same network.',
  'address-unknown': 'Nobody knows its address here. Look whether it is spelled right.',
  certificate: 'Its certificate wasn’t accepted. Whoever looks after the server can renew it.',
  'something-else': 'Another program answers at its address. Look whether the server has moved.',
  insecure: 'Everybody on the way could read along. Add it again with an address that begins with https.',
  unreachable: 'It can’t be reached. Look whether that computer is on.',
}

/** How each server is that the person saved by hand. */
export const savedServers = ({ status, retry, onStatus }, servers) => {
  const now = new Map(servers.map(({ id }) => [id, h('span', { role: 'status' })]))
  async function update() {
    for (const { id, state, reach } of await status()) {
      const words = HELP[reach] ?? STATES[state] ?? ''
      const shown = now.get(id)
      // What is said again would be read out again.
      if (shown && shown.textContent !== words) shown.textContent = words
    }
  }
  const all = group(
    'How your servers are',
    undefined,
    ...servers.map(({ id, name }) => action(name, 'Try now', () => retry(id).then(() => ''), { about: now.get(id) })),
  )
  hears(all, onStatus, update)
  update()
  return all
}
