import { action, fact, group, live, toggle } from '../shared/controls.js'

const NOW = { ready: 'Ready', checking: 'Checking', starting: 'Starting', stopped: 'Starting' }
/** What is missing can be added while the app runs. */
const AWAITS_PLUGIN = 'linux-hyprland-plugin-required'

/** Bots see this computer's windows, click and type: on and off, how that stands, and what mends it. */
export function screenControl({ platform, localControl: control, getCapabilities, onCapabilitiesChanged }) {
  const choice = toggle('Let bots use them', {
    read: async () => (await control.status()).enabled,
    // The tray turns it on, too, and a bot that asks for it.
    onState: (run) => onCapabilitiesChanged(({ localComputer }) => run(localComputer.enabled)),
    async change(on) {
      const { enabled, status, message } = await (on ? control.enable() : control.disable())
      // Why it can't work on this desktop stands below.
      if (on && !enabled && status !== 'unavailable') throw new Error(message)
      return enabled
    },
  })
  /** While it is tried again, the button that was clicked stays. */
  let trying = false
  let hear = () => {}
  const state = async () => (await getCapabilities()).localComputer
  function onState(run) {
    hear = run
    return onCapabilitiesChanged(({ localComputer }) => trying || run(localComputer))
  }
  async function retry() {
    trying = true
    const { status } = await control.retry().finally(() => {
      trying = false
    })
    hear(await state())
    if (status !== 'ready') throw new Error('That didn’t help.')
    choice.querySelector('input').focus()
  }
  function rows({ status, message, reasonCode }) {
    if (status === 'disabled') return []
    if (NOW[status]) return [fact('Now', NOW[status])]
    const isFinal = platform === 'linux' && status === 'unavailable' && reasonCode !== AWAITS_PLUGIN
    if (isFinal) return [fact('Now', 'Not on this desktop', message)]
    return [action('It doesn’t work now', 'Try again', retry, { about: message })]
  }

  return group(
    'Apps and screen',
    'Bots see your windows, click and type. As far as they can, they leave your mouse and keyboard to you.',
    // Elsewhere the system itself asks whether they may.
    platform === 'linux' && choice,
    live({ state, onState }, ({ status, message, reasonCode }) => ({ status, message, reasonCode }), rows),
  )
}
