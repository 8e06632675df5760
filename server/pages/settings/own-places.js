import { action, entry } from '../shared/controls.js'
import { eachOf, h, hears, own } from '../shared/elements.js'
import { BUSY, PROBLEMS } from './over-ssh.js'

const STATES = {
  checking: 'Asking…',
  connected: 'Connected',
  reconnecting: 'Doesn’t answer just now. The app goes on trying.',
}
/** Of a look that the person has asked for. */
const ANSWERS = {
  connected: 'It answers.',
  signedOut: 'It answers.',
  reconnecting: 'It doesn’t yet.',
  cantReach: 'It doesn’t yet.',
}
/** What is the matter, and what would help. */
const HELP = {
  'not-running': 'The app isn’t running there. Start it on that computer.',
  'access-removed': 'This computer isn’t signed in there. Open it under “Change…”, and sign in with a new code.',
  'needs-update': 'Connected. It runs an older release than this app.',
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
/** Of the way there over SSH. Once that is up, the server itself says how it is. */
const TUNNEL = {
  connecting: 'Connecting…',
  noServer: 'Its computer is there, but the server doesn’t answer.',
  down: 'Doesn’t answer. The app goes on trying.',
}

/** Clouds and teams come and go with the person's account. */
export const isOwn = ({ home, cloud, team }) => !home && !cloud && !team

/** The places that the person saved: a row for each, which says how it is and has below it what can be done. */
export function ownPlaces({ environments, serverInstall, workspaces }) {
  const area = h('div', { class: 'live' })
  /** What the rows say, by their places. */
  const said = new Map()
  let drawn

  function say(id, news) {
    const row = Object.assign(said.get(id) ?? {}, news)
    const words = row.way ?? row.look ?? ''
    // What is said again would be read out again.
    if (row.text && row.text.textContent !== words) row.text.textContent = words
  }
  async function look() {
    for (const { id, state, reach } of await environments.status()) say(id, { look: HELP[reach] ?? STATES[state] })
  }
  /** What to do about it stands beside its name. */
  async function found(id) {
    const now = (await environments.status()).find((one) => one.id === id)
    return ANSWERS[now?.state] ?? ''
  }
  async function draw() {
    const { environments: saved } = await environments.state()
    const places = saved.filter(isOwn)
    const news = JSON.stringify(places)
    // Who thought better of forgetting one finds all as it was.
    if (news !== drawn) {
      drawn = news
      said.clear()
      area.replaceChildren(...places.flatMap((place) => (place.origin ? server(place) : folder(place))))
    }
    await look()
  }

  const folder = ({ id, name, dataDir }) =>
    action(
      own(name),
      'Forget',
      async () => {
        const answer = await environments.forget(id)
        if (answer?.ok === false) throw new Error('It is on screen. Go to another place first.')
        await draw()
      },
      { about: own(dataDir) },
    )

  function server({ id, name, origin, ssh }) {
    const text = h('span', { role: 'status' })
    said.set(id, { text })
    if (ssh)
      hears(text, serverInstall.onTunnels, ({ [id]: { state, problem } = { state: 'connecting' } }) =>
        say(id, { way: PROBLEMS[problem] ?? TUNNEL[state] }),
      )
    const below = h('div', { class: 'live below' })
    const rows = () => [
      action('Its bots', 'Open', () => environments.switch(id).then(() => '')),
      ssh
        ? action('The way there', 'Connect again', () => serverInstall.reconnect(id).then(() => ''))
        : action('Whether it answers', 'Try now', () => environments.retry(id).then(() => found(id))),
      action('You don’t need it in this app', 'Forget…', () => environments.forget(id).then(draw), {
        about: 'The server goes on, with its bots.',
      }),
      ssh && remove(id),
    ]
    const change = () => below.replaceChildren(...(below.firstChild ? [] : rows().filter(Boolean)))
    const at = ssh?.target ?? new URL(origin).host
    const about = h('span', {}, ...(at === name.toLowerCase() ? [] : [own(at), ' · ']), text)
    return [action(own(name), 'Change…', change, { about }), below]
  }

  const remove = (id) =>
    entry(
      'Take the server off its computer',
      'Remove',
      async ({ data }) => {
        const { ok, problem } = await serverInstall.uninstall(id, data === 'go')
        if (!ok) throw new Error(problem === 'busy' ? BUSY : (PROBLEMS[problem] ?? 'Its computer doesn’t answer.'))
        await draw()
        return ''
      },
      { data: { label: 'Its bots and conversations', options: { stay: 'Stay there', go: 'Are deleted for good' } } },
    )

  // In the sheet of places, one can go or get another name.
  hears(area, eachOf(environments.onStatus, workspaces.onChanged), draw)
  return { area, draw }
}
