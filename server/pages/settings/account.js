import { action, fact, group, live } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { byMail, inBrowser, LENDS, NOT_SIGNED_IN, whileBrowserAsks } from '../shared/sign-in.js'

/** Why the sign-in is as it is, where that needs saying. */
const REASONS = {
  ...NOT_SIGNED_IN,
  'signout-local-only':
    'You are signed out here. The service couldn’t be told, so your account may still list this computer.',
  'signout-storage-failed': 'The saved sign-in couldn’t be removed from this computer.',
  'restore-removed': 'The saved sign-in was no longer good.',
  'reset-kept': 'The saved sign-in couldn’t be removed.',
}

const ofAccount = ({ status, message, account, enrollment, reset, unsaved }) => ({
  status: ['restoring', 'restore-failed', 'signout-storage-failed'].includes(message) ? message : status,
  reason: REASONS[message],
  email: account?.email,
  code: enrollment?.userCode,
  ...{ reset, unsaved },
})
/** The page shows by itself how the account stands then. */
const quiet = (run) => () => run().then(() => '')

/** Whoever waits for the code in their mail may look elsewhere meanwhile, and types it here then. */
let mail

/** The computer's sign-in to the hosted service. */
export default ({ fwb }) => {
  const { cloudAccount } = fwb
  const signOut = ({ email }, about) =>
    action(email ? own(email) : 'Your account', 'Sign out', quiet(cloudAccount.signOut), { about })
  const states = {
    restoring: () => [fact('One moment', 'Your sign-in is being read…')],
    'restore-failed': () => [
      fact(
        'Your sign-in can’t be read now',
        '',
        'Unlock your system’s keyring, which keeps it. A minute later you are back.',
      ),
    ],
    // Why, and what to do about it, stands below.
    'signout-storage-failed': () => [],
    'signed-out'() {
      // Half a code may stand there when the service has something to say.
      mail ??= byMail({ start: cloudAccount.signInStart, verify: cloudAccount.signInVerify })
      return [fact('', '', LENDS), inBrowser(quiet(cloudAccount.begin)), mail]
    },
    connecting: ({ code }) => whileBrowserAsks(code, cloudAccount.reopen, cloudAccount.cancel),
    connected: (account) => [
      signOut(account, account.unsaved ? 'Signed in until the app closes: no keyring keeps it' : 'Signed in'),
      action('Your account’s own page', 'Open', () => cloudAccount.openDashboard()),
    ],
    'reauth-required': (account) => [
      action('Be with your Clouds again', 'Sign in again', quiet(cloudAccount.signInAgain)),
      signOut(account, 'Its sign-in has ended'),
    ],
    unavailable: (account) => [
      fact('The service doesn’t answer', 'The app keeps trying'),
      action('Try now', 'Try again', quiet(cloudAccount.refresh)),
      signOut(account),
    ],
  }
  return [
    group(
      undefined,
      'In Zelk Cloud, your bots go on working while this computer is off.',
      live(cloudAccount, ofAccount, (account) => {
        if (account.status !== 'signed-out') mail = undefined
        return [
          ...states[account.status](account),
          // Below them: what somebody fills in stays where it is.
          account.reason && fact(account.reason),
          account.reset && action('The saved sign-in', 'Clear it', quiet(cloudAccount.resetSaved)),
        ]
      }),
    ),
  ]
}
