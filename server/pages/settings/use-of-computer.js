import { action, fact, group, toggle } from '../shared/controls.js'
import { h } from '../shared/elements.js'

const WHY = {
  shared: 'Others sign in here, too. Only a place that is yours alone can use it.',
  off: 'Computer sharing is turned off here.',
  old: 'This place has to be updated first.',
}
const SCREEN = {
  starting: 'The app still starts its control of apps and screen.',
  permissions: 'Your system doesn’t allow the app to use the screen yet.',
  unsupported: 'Apps and screen can’t be used there. Choose folders for it.',
}

/** On the page of a server of the person's own: whether its bots may use the computer that shows this page. */
export async function useOfComputer({ lendComputer }) {
  const first = await lendComputer.state()
  if (!first.lendable)
    return WHY[first.why] && group(undefined, undefined, fact('This computer', 'Not used', WHY[first.why]))
  const more = h('div', { class: 'live' })
  function draw({ on, paused, screen }) {
    const rows = on && [
      paused && fact('Now', 'Paused', 'No bot from elsewhere uses this computer until you go on.'),
      screen && fact('Apps and screen', 'Not now', SCREEN[screen] ?? 'Turn them on under “Lending”.'),
      screen === 'permissions' &&
        action('Apps and screen', 'Allow…', async () => {
          draw(await lendComputer.allowScreen())
          return ''
        }),
      action('Folders and commands', 'Choose…', () => lendComputer.choose().then(() => '')),
    ]
    more.replaceChildren(...(rows || []).filter(Boolean))
  }
  draw(first)
  return group(
    undefined,
    undefined,
    toggle('Its bots may use this computer', {
      about: 'The app asks you first.',
      read: () => first.on,
      async change(on) {
        const now = await lendComputer.set(undefined, on)
        draw(now)
        return now.on
      },
    }),
    more,
  )
}
