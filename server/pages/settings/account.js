import { group, live, operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { byMail, REFUSED } from '../shared/sign-in.js'

/** Why the sign-in is as it is, where that needs saying. */
const REASONS = {
  'signin-failed': REFUSED.failed,
  'enrollment-expired': 'Nobody approved this computer in time.',
  'enrollment-ended': 'This computer wasn’t approved.',
  'signout-local-only':
    'You are signed out here. The service couldn’t be told, so your account may still list this computer.',
  'signout-storage-failed': 'The saved sign-in couldn’t be removed from this computer.',
  'restore-failed': 'The saved sign-in can’t be read now.',
  'restore-removed': 'The saved sign-in was no longer good.',
  'reset-kept': 'The saved sign-in couldn’t be removed.',
}

const ofAccount = ({ status, message, account, enrollment, reset }) => ({
  status: message === 'restoring' ? message : status,
  reason: REASONS[message],
  email: account?.email,
  code: enrollment?.userCode,
  reset,
})

/** The computer's sign-in to the hosted service. */
export default ({ fwb }) => {
  const { cloudAccount } = fwb
  const signOut = () => operation('Sign out', () => cloudAccount.signOut())
  const askAgain = () => operation('Try again', () => cloudAccount.refresh())
  const states = {
    restoring: () => [h('p', {}, 'The saved sign-in is being read…')],
    'signed-out': () => [
      h('p', {}, 'Nobody is signed in.'),
      operation('Sign in with the browser', () => cloudAccount.begin()),
      ...byMail({ start: cloudAccount.signInStart, verify: cloudAccount.signInVerify }),
      h('p', { class: 'soft' }, 'In a development world, codes are in world/hosted/mail.log of its home folder.'),
    ],
    connecting: ({ code }) => [
      h('p', {}, 'Approve this computer in your browser.', code && ` The page there shows the code ${code}.`),
      operation('Open the page again', () => cloudAccount.reopen()),
      operation('Cancel', () => cloudAccount.cancel()),
    ],
    connected: ({ email }) => [
      h('p', {}, 'Signed in as ', own(email), '.'),
      operation('Open the dashboard', () => cloudAccount.openDashboard()),
      signOut(),
    ],
    'reauth-required': ({ email }) => [
      h('p', {}, 'Your sign-in has ended', email ? [' for ', own(email)] : '', '.'),
      operation('Sign in again', () => cloudAccount.signInAgain()),
      signOut(),
    ],
    unavailable: () => [h('p', {}, 'The service can’t be reached now. The app keeps trying.'), askAgain(), signOut()],
  }
  return [
    group(
      'Zelk Cloud',
      undefined,
      live(cloudAccount, ofAccount, (account) => {
        const [how, ...offered] = states[account.status](account)
        return [
          how,
          account.reason && h('p', { class: 'soft', role: 'alert' }, account.reason),
          ...offered,
          account.reset && operation('Clear the saved sign-in', () => cloudAccount.resetSaved()),
        ]
      }),
    ),
  ]
}
