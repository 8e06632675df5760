import { action, fact, group, live, looked } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { byMail } from '../shared/sign-in.js'
import { phonesCome } from './ways-in.js'

const STATES = { connecting: 'Being set up', error: 'Doesn’t work now' }
/** Who has a code. They may be elsewhere to read their mail, also after one that wasn't right. */
let sentTo

/** By which phones reach this computer on any network, and the account that it comes with. `link` tells how the phone link stands. */
export function secureAddress({ companion, companionAccount }, link) {
  const source = looked(companionAccount.state, () => now)
  const now = live(source, read, draw)
  const olderPhones = olderPhonesOf(link)
  let mail
  let isTyping = false
  let last

  function signIn(email, isSent) {
    isTyping = isSent
    if (isSent) sentTo = email
    return byMail({
      ...{ name: 'Sign in by e-mail', email, isSent },
      async start(to) {
        email = to
        isTyping = true
        sentTo = (await companionAccount.requestCode(to)).email
        return { outcome: 'sent' }
      },
      async verify(code) {
        const came = phonesCome(await companion.state())
        const signedIn = await companionAccount.verifyCode(email, code)
        isTyping = false
        sentTo = undefined
        // Turned off meanwhile, phones stay out.
        const stayOut = came && !phonesCome(await companion.state())
        if (!stayOut) await companion.start([])
        source.tell(stayOut ? signedIn : await companionAccount.prepare())
        return { outcome: 'signed-in' }
      },
    })
  }

  function read({ status, email, endpoint, message, paused, problem, tunnelRetired }) {
    if (!isTyping) last = { status, email, endpoint, message, paused, problem, tunnelRetired }
    // What somebody fills in stays where it is, and says itself what is wrong.
    return isTyping ? { ...last, message: undefined } : last
  }

  function draw({ status, email, endpoint, message, paused, problem, tunnelRetired }) {
    const after = (run) => async () => {
      const state = await run()
      isTyping = false
      mail = undefined
      source.tell(state)
    }
    const signOut = (about) => action(own(email), 'Sign out', after(companionAccount.signOut), { about })
    if (status === 'signed-out' || problem === 'sign_in') {
      const isSent = Boolean(email) && (!problem || email === sentTo)
      mail ??= signIn(email, isSent)
      if (isSent) return [mail]
      return [message && fact(message), problem !== 'unconfigured' && mail, email && problem === 'sign_in' && signOut()]
    }
    mail = undefined
    const none = paused ? 'Given back: no phone came for a month' : 'Comes with the next phone that you pair'
    return [
      signOut('Signed in'),
      fact('Its address', STATES[status] ?? endpoint ?? none, message),
      status === 'error' && action('Try now', 'Try again', after(companionAccount.retry)),
      tunnelRetired && olderPhones(),
    ]
  }

  const whileOff = live(
    link,
    (state) => state.managedConnection.configured && !state.routes.https.on && { isOn: phonesCome(state) },
    (off) => [
      off && fact('Nobody comes by it now', 'Off', `Turn on ${off.isOn ? '“By a secure address”' : 'phones'} above.`),
    ],
  )

  const about = 'With a secure address, your phones find this computer wherever they are.'
  return group('From any network', about, whileOff, now)
}

/** Their apps know only the address that this computer had before. */
const olderPhonesOf = (link) => () =>
  live(
    link,
    ({ devices = [] }) => devices.filter(({ e2eAt }) => !e2eAt).map(({ name }) => name),
    (names) => names.map((name) => fact(own(name), 'Can’t come any more', 'Update the app there, then pair it anew.')),
  )

/** The address may have been given back since the last phone was paired. */
export async function readyAddress({ companion, companionAccount }) {
  const { routes } = await companion.state()
  if (routes.https.on) await companionAccount.prepare()
}
