import { action, fact, group, live, looked, toggle } from '../shared/controls.js'
import { dateAndTime } from '../shared/figures.js'
import { knownPhones } from './known-phones.js'
import { otherComputer } from './other-computer.js'
import { readyAddress, secureAddress } from './secure-address.js'
import { phonesCome as isOn, waysIn } from './ways-in.js'

/** Somebody holds a phone and waits for it to be in. */
const LOOK_MS = 2_000
/** A fresh code shows before somebody types one that ends. */
const RENEW_MS = 60_000

/** The person's phones: whether they reach this computer, the code that lets one in, and those that are in. */
export default async ({ fwb, place }) => {
  const other = await otherComputer(fwb)
  // Nobody reaches bots that rest.
  if (fwb.remoteClient.active) return [other]
  const { companion } = fwb
  /** The code that this page shows. It ends when the person goes elsewhere. */
  let shown
  const source = looked(state, () => now, { everyMs: LOOK_MS, left: close })
  const now = live(source, read, draw)
  const rowsOf = knownPhones(companion, source)

  async function state() {
    const found = await companion.state()
    const { pairing } = found
    const ends = pairing && pairing.token === shown && pairing.expiresAt - Date.now() < RENEW_MS
    return ends ? opened(await companion.renewPairing()) : found
  }
  function opened(found) {
    shown = found.pairing?.token
    return found
  }
  async function close() {
    if (shown) source.tell(await companion.pairing(false, shown))
  }

  /** Shows how it stands after a wish, and why that didn't work. */
  function told(found) {
    source.tell(found)
    if (found.error) throw new Error(sentence(found.error))
    return found
  }
  const begin = async () => void told(await companion.start([]))
  async function openCode() {
    // While no phone is known, nothing runs for them.
    await begin()
    told(opened(await companion.pairing(true)))
    // Nobody at home waits for it.
    void readyAddress(fwb).catch(() => {})
  }

  function read(found) {
    const { enabled, refusal, error, pairing, devices = [], devicesUnreadable, connectedDeviceIds = [], port } = found
    const on = isOn(found)
    const hasEnded = on && !enabled && devices.length > 0
    return {
      ...{
        on,
        trouble: (!enabled && refusal) || error || (hasEnded && 'what answers them has ended'),
        code: pairing?.code,
        port,
        enabled,
        devicesUnreadable,
      },
      devices: devices.map(({ id, name, lastSeenAt }) => ({
        ...{ id, name },
        about: connectedDeviceIds.includes(id) ? 'Here now' : `Last seen ${dateAndTime(lastSeenAt)}`,
      })),
    }
  }

  function draw({ on, trouble, code, port, enabled, devices, devicesUnreadable }) {
    const known = devices.flatMap((device) => rowsOf(device, enabled))
    // The secure address turns it on as well.
    power.querySelector('input').checked = on
    return [
      on &&
        trouble &&
        group(undefined, undefined, action('Phones can’t come now', 'Try again', begin, { about: sentence(trouble) })),
      on && group('Pair a phone', 'It talks with your bots here until you remove it.', ...pairing(code, port)),
      known.length > 0 && group('Your phones', undefined, ...known),
      devicesUnreadable &&
        group('Your phones', undefined, fact('Their list can’t be read', undefined, 'Pair them anew.')),
    ]
  }

  function pairing(code, port) {
    if (!code) return [action('A code to type there', 'Show a code', openCode, { main: true })]
    const shows = action(`${code.slice(0, 3)} ${code.slice(3)}`, 'Done', close)
    shows.classList.add('code')
    return [shows, place.development && fact('In a browser on this computer', `http://127.0.0.1:${port}`)].filter(
      Boolean,
    )
  }

  async function change(on) {
    const found = await (on ? companion.start(['wifi']) : companion.stop())
    // What is on and has trouble says so below, for as long as that lasts.
    if (isOn(found) !== on) return isOn(told(found))
    source.tell(found)
    return on
  }
  const power = toggle('Phones reach this computer', {
    about: 'They talk with your bots here. Turning it off also shuts out your other computers.',
    read: async () => isOn(await companion.state()),
    change,
    onState: (run) => source.onState((state) => run(isOn(state))),
  })
  const [ways, ...others] = waysIn(companion, source)
  return [group(undefined, undefined, power), now, ways, secureAddress(fwb, source), ...others, other]
}

/** What the desktop's own words for it mean, by some of them. */
const MEANS = [
  ['another companion', 'The app answers phones for somebody else on this computer. They have to turn that off first.'],
  ['taken by another program', 'Another program on this computer is in the way. Close it, then try again.'],
  ['companion', 'What answers them doesn’t work now. Try again, or start the app again.'],
]
const sentence = (text) =>
  MEANS.find(([words]) => text.includes(words))?.[1] ?? `${text[0].toUpperCase()}${text.slice(1)}`
