import { action, fact, group, live, looked, toggle } from '../shared/controls.js'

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
  if (!first.lendable) return WHY[first.why] && group(undefined, undefined, notUsed(first))
  // The tray pauses it, and it ends once others sign in here.
  const now = looked(lendComputer.state, () => area, { everyMs: 2_000 })
  const rows = ({ lendable, why, on, connected, paused, screen }) => [
    !lendable && WHY[why] && notUsed({ why }),
    on && paused && fact('Now', 'Paused', 'No bot from elsewhere uses this computer until you go on under “Lending”.'),
    on && !paused && !connected && fact('Now', 'Not yet', 'This place hasn’t taken this computer yet.'),
    on && screen && fact('Apps and screen', 'Not now', SCREEN[screen] ?? 'Turn them on under “Lending”.'),
    on &&
      screen === 'permissions' &&
      action('Apps and screen', 'Allow…', async () => {
        now.tell(await lendComputer.allowScreen())
        return ''
      }),
    on && action('Folders and commands', 'Choose…', () => lendComputer.choose().then(() => '')),
  ]
  const area = group(
    undefined,
    undefined,
    toggle('Its bots may use this computer', {
      about: 'The app asks you first.',
      read: () => first.on,
      async change(on) {
        const changed = await lendComputer.set(undefined, on)
        now.tell(changed)
        return changed.on
      },
      onState: (run) => now.onState(({ on }) => run(on === true)),
    }),
    live(now, (state) => state, rows),
  )
  return area
}

const notUsed = ({ why }) => fact('This computer', 'Not used', WHY[why])
