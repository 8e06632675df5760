import { action, entry, fact } from './controls.js'
import { h, own } from './elements.js'
import { many } from './figures.js'

const TRY_AGAIN =
  'That didn’t work. Check that you are online, and that your system’s keyring is unlocked: the sign-in is kept there.'
const NO_ANSWER = 'The service doesn’t answer. Check that you are online, and try again.'
/** Of the way by the browser. The app can't tell which of these it was. */
export const NOT_BY_BROWSER =
  'That didn’t work. If no browser opened, sign in by e-mail. If one did, check that you are online, and that your system’s keyring is unlocked: the sign-in is kept there.'
/** Why a sign-in in the browser came to nothing, by what the account's state says. */
export const NOT_SIGNED_IN = {
  'signin-failed': NOT_BY_BROWSER,
  'enrollment-expired': 'Nobody approved this computer in time.',
  'enrollment-ended': 'This computer wasn’t approved.',
}
/** Signing in lends this computer at once, so the person reads it before. */
export const LENDS =
  'Once you are signed in, bots of your Clouds can change your files here and run commands. Settings, “Lending”, ends that.'
/** What came of a sign-in, or of one of its steps. */
export const SIGNED_IN = {
  sent: 'The code is on its way to you.',
  'signed-in': 'Signed in.',
  switched: 'Signed in.',
  added: 'Signed in. It can be used once your bots have moved.',
  already: 'That account is in use already.',
}
export const REFUSED = {
  failed: TRY_AGAIN,
  'invalid-email': 'That is no e-mail address.',
  'wrong-code': 'That isn’t the code.',
  expired: 'That code is no longer good. Have a new one sent.',
  'rate-limited': 'That was too often. Wait a few minutes.',
  browser: 'Your account signs in with the browser.',
  sso: 'Your account signs in with the browser.',
  'two-factor': 'Your account signs in with the browser.',
  'signup-closed': 'No new accounts are made now.',
  'device-limit': 'Your account is signed in on too many computers. Sign out on one of them first.',
  blocked: 'Somebody is signed in already, or is just about to be.',
  saved: 'Your saved sign-in can’t be read now. Unlock your system’s keyring.',
}
const inWords = ({ outcome, reason }) => {
  if (outcome in SIGNED_IN) return SIGNED_IN[outcome]
  throw new Error(REFUSED[reason] ?? REFUSED[outcome] ?? TRY_AGAIN)
}

/** The first way to sign in: the person's browser knows them already. */
export const inBrowser = (begin, about = 'Your browser opens and asks you there.') =>
  action('Sign in', 'Open my browser', begin, { about, main: true })

/** The rows for as long as the browser asks. Their `code` comes a moment after the click. */
export const whileBrowserAsks = (code, reopen, cancel) => [
  ...(code
    ? [
        fact('Your browser asks you whether this is you', code, 'The page there shows the same code.'),
        action('No page there?', 'Open it again', () => reopen().then(() => '')),
      ]
    : [fact('Your browser opens in a moment')]),
  action('Not now', 'Cancel', () => cancel().then(() => '')),
]

/** Signing in by a code that the service mails. The field for it comes once one is on its way, or at once if one `isSent`. */
export function byMail({ name = 'Or by e-mail', start, verify, email, isSent = false }) {
  const step = h('div', { class: 'live' })
  /** From when on the service sends another one. */
  let sendsAgainAt
  async function send(to) {
    const sent = await start(to)
    // Nothing is saved before the code is right.
    if (sent.outcome === 'failed') throw new Error(NO_ANSWER)
    const seconds = Math.ceil((sendsAgainAt - Date.now()) / 1000)
    if (sent.outcome === 'rate-limited' && seconds > 0)
      throw new Error(`One went out only just now. Another one can follow in ${many(seconds, 'second')}.`)
    inWords(sent)
    sendsAgainAt = sent.resendAt
    return sent
  }
  const code = (to, { signupOpen } = {}) => [
    entry(
      signupOpen === false ? 'A code is on its way, if you have an account' : 'A code is on its way',
      'Sign in',
      (given) => verify(given.code).then(inWords),
      { code: 'The code from the e-mail' },
      { about: signupOpen === false ? [own(to), '. No new accounts are made now.'] : own(to) },
    ),
    action('It didn’t come?', 'Send it again', () => send(to).then(inWords)),
    action('That isn’t your address?', 'Change it', () => {
      ask(to)
      step.querySelector('input').select()
    }),
  ]
  function ask(value) {
    const next = async ({ email: to }) => {
      const sent = await send(to)
      step.replaceChildren(...code(to, sent))
      step.querySelector('input').focus()
    }
    step.replaceChildren(
      entry(name, 'Send a code', next, {
        email: { label: 'Your e-mail address', type: 'email', value },
      }),
    )
  }
  if (isSent) step.append(...code(email))
  else ask(email)
  return step
}

/** Begins a sign-in from one of the app's own pages. The browser goes on with it, unless it had nothing to open. */
export async function signIn({ home, cloudAccount }) {
  await home.signIn()
  const { status, message } = await cloudAccount.state()
  // Whoever is signed in already only has to unlock it.
  if (message === 'restore-failed') throw new Error(REFUSED.saved)
  if (status === 'signed-out')
    throw new Error('No browser opened, or the service doesn’t answer. Under Places, you can sign in by e-mail.')
  return 'Your browser asks you the rest.'
}
