import { operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { closesForAMoment } from '../shared/moment.js'
import { isClosed, keepClosed } from './closed.js'

/** Whoever puts it off is asked again the next day. */
const today = (version) => `${version} ${new Date().toDateString()}`

/** The card of a new version of the app that is here. Settings have it as well, under "About". */
export function updateLine({ updater }) {
  const element = h('div', { role: 'status' })
  let opensAgain = () => {}
  function card({ version, installMode }) {
    const putOff = () => {
      keepClosed('update', today(version))
      element.replaceChildren()
    }
    return [
      h('p', {}, `Version ${version} is ready.`),
      installMode === 'handoff'
        ? h('button', { class: 'quiet', 'data-to': '/settings/about' }, 'Install…')
        : operation('Restart to update', () => updater.install()),
      operation('Later', putOff),
    ]
  }
  updater.onState((state) => {
    const { status, version, installMode, message } = state
    element.replaceChildren(...(status === 'downloaded' && !isClosed('update', today(version)) ? card(state) : []))
    opensAgain()
    opensAgain = () => {}
    // With words of its own, it still asks for a password, or couldn't close the app.
    if (status === 'installing' && installMode !== 'handoff' && !message)
      opensAgain = closesForAMoment(`Version ${version} is being installed`, 'The app closes and opens again with it.')
  })
  return element
}
