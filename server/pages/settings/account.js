import { group, operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'

/** The computer's sign-in to the hosted service. Its state is drawn again with each change. */
export default ({ fwb }) => {
  const { cloudAccount } = fwb
  const now = h('pre', { role: 'status' })
  const show = (state) => {
    now.textContent = JSON.stringify(state, null, 2)
  }
  cloudAccount.onState(show)
  cloudAccount.state().then(show, (error) => show(error.message))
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
      now,
      operation('Ask again', () => cloudAccount.refresh()),
      operation('Open the dashboard', () => cloudAccount.openDashboard()),
      operation('Clear the saved sign-in', () => cloudAccount.resetSaved()),
    ),
  ]
}
