import { operation } from './controls.js'

const TRY_AGAIN = 'That didn’t work. Please try again, with your system’s keyring unlocked: the sign-in is kept there.'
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
  'device-limit': 'Your account is signed in on too many computers.',
  blocked: 'Somebody is signed in already, or is just about to be.',
}
const inWords = ({ outcome }) => {
  if (outcome in SIGNED_IN) return SIGNED_IN[outcome]
  throw new Error(REFUSED[outcome] ?? TRY_AGAIN)
}

/** Signing in by a code that the service mails. */
export const byMail = ({ start, verify, email }) => [
  operation('Send a code', (to) => start(to.email).then(inWords), {
    email: { label: 'Or by e-mail', type: 'email', value: email },
  }),
  operation('Sign in', ({ code }) => verify(code).then(inWords), { code: 'The code from the e-mail' }),
]

/** Begins a sign-in from one of the app's own pages. The browser goes on with it, unless it had nothing to open. */
export async function signIn({ home, cloudAccount }) {
  await home.signIn()
  const { status } = await cloudAccount.state()
  if (status === 'signed-out') throw new Error('The service doesn’t answer. Please try again later.')
  return 'Your browser asks you the rest.'
}
