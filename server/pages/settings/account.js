import { group, live, operation } from '../shared/controls.js'

/** The computer's sign-in to the hosted service. */
export default ({ fwb }) => {
  const { cloudAccount } = fwb
  return [
    group(
      'Zelk Cloud',
      'You approve this computer in your browser. The app there shows the same code as here.',
      operation('Sign in', () => cloudAccount.begin()),
      operation('Open the page again', () => cloudAccount.reopen()),
      operation('Cancel', () => cloudAccount.cancel()),
      operation('Sign in again', () => cloudAccount.signInAgain()),
      operation('Sign out', () => cloudAccount.signOut()),
    ),
    group(
      'How it stands',
      undefined,
      live(cloudAccount),
      operation('Ask again', () => cloudAccount.refresh()),
      operation('Open the dashboard', () => cloudAccount.openDashboard()),
      operation('Clear the saved sign-in', () => cloudAccount.resetSaved()),
    ),
  ]
}
