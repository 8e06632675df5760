import { action, fact, group, live, toggle } from '../shared/controls.js'
import { own } from '../shared/elements.js'

/** A way in that other computers turned on brings phones only while something answers them. */
export const phonesCome = ({ routes, enabled }) =>
  Object.values(routes).some(({ on, forShare }) => on && (enabled || !forShare))

const WAYS = {
  wifi: ['At home', 'In the network that both of you are in.'],
  relay: ['Anywhere', 'Through a relay that can’t read along.'],
  tailscale: ['Over Tailscale', 'By your private network. Your other computers need it, too.'],
  https: ['By a secure address', 'From any browser.'],
}
const RELAY = {
  sign_in: 'Sign in by e-mail below first.',
  unavailable: 'The relay isn’t open to this computer yet.',
}
const OPERATOR = 'In a terminal, run “sudo tailscale set --operator=$USER”.'
const TAILSCALE = {
  'not-installed': 'Tailscale isn’t installed on this computer.',
  'no-cli': 'Tailscale doesn’t tell this computer’s name. Turn on MagicDNS there.',
  'not-running': 'Tailscale isn’t running on this computer. Turn it on.',
  'needs-permission': `Tailscale doesn’t listen to you. ${OPERATOR}`,
  'needs-approval': 'Whoever runs your Tailscale network has yet to let this computer in.',
  'signed-out': 'Tailscale is signed out on this computer. Sign in there.',
  magicdns: 'This computer has no name in your Tailscale network. Turn on MagicDNS there.',
  'custom-name': 'Your Tailscale network has names of its own, which don’t work here.',
  'not-listening': 'This computer doesn’t answer there yet.',
}

/** How phones come to this computer, who else may, and whether it stays awake for them. `source` tells how all that stands. */
export function waysIn(companion, source) {
  /** A switch that also shows what others than itself have changed. */
  const follows = (name, about, isOn, set) =>
    toggle(name, {
      about,
      read: async () => isOn(await companion.state()),
      change: async (on) => isOn(told(await set(on))),
      onState: (run) => source.onState((state) => run(isOn(state))),
    })
  function told(state) {
    source.tell(state)
    if (state.tailscaleProblem) throw new Error(TAILSCALE[state.tailscaleProblem])
    return state
  }

  const way = (id) => {
    const [name, about] = WAYS[id]
    const isOn = ({ routes }) => routes[id].on
    return follows(name, about, isOn, (on) => companion.setRoute(id, on))
  }
  /** The relay needs somebody else's yes. */
  const relay = ({ isWanted, state, code }) => [
    isWanted &&
      ['waiting', 'failed'].includes(state) &&
      fact('From anywhere', 'Not yet', RELAY[code] ?? 'The relay doesn’t answer. It is tried again by itself.'),
  ]
  const name = (there) => [there && fact('This computer’s name there', own(there))]
  const address = (isMissing) => [isMissing && fact('The address', 'None yet', 'See “From any network” below.')]
  const note = (id) =>
    action(`“${WAYS[id][0]}” is on`, 'Keep it', async () => void told(await companion.dismissNotice(id)), {
      about: 'An update left on what your phones had used lately.',
    })

  /** As the person chose it, also while their organization forbids it. */
  const mayOthers = ({ routes }) => routes.tailscale.computers === true
  function others({ isWanted, refusal, origin, problem, isDenied }) {
    if (!isWanted) return []
    if (refusal) return [fact('Its address there', 'None now', refusal)]
    const why = problem ? TAILSCALE[problem] : isDenied && `It could have https, too. ${OPERATOR}`
    const again = async () => void told(await companion.refreshTailscale())
    return [
      fact('Its address there', origin ?? 'None now', why),
      why && action('Once that is done', 'Check again', again),
    ]
  }

  /** Switches that do nothing now aren't there. */
  const only = (isNeeded, ...rows) => live(source, isNeeded, (yes) => (yes ? rows : []))
  return [
    only(phonesCome, howTheyCome()),
    group(
      'Your other computers',
      undefined,
      follows(
        'They can open this one',
        'Over Tailscale, your private network. Nobody else can.',
        mayOthers,
        companion.setTailscaleComputers,
      ),
      live(source, (state) => ({ isWanted: mayOthers(state), refusal: state.refusal, ...state.tailnetShare }), others),
    ),
    only(
      (state) => phonesCome(state) || mayOthers(state),
      group(
        undefined,
        undefined,
        follows(
          'Stay awake for all of them',
          'Asleep, this computer answers nobody. Its screen may go dark.',
          ({ keepAwake }) => keepAwake,
          companion.keepAwake,
        ),
      ),
    ),
  ]

  function howTheyCome() {
    return group(
      'How they come',
      undefined,
      way('wifi'),
      way('relay'),
      live(source, ({ routes, relayToken }) => ({ isWanted: routes.relay.on, ...relayToken }), relay),
      way('tailscale'),
      live(source, ({ routes }) => routes.tailscale.name, name),
      way('https'),
      live(source, ({ routes, managedConnection }) => routes.https.on && !managedConnection.configured, address),
      live(
        source,
        ({ notices }) => notices,
        (notices) => notices.map(note),
      ),
    )
  }
}
