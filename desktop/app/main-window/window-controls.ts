import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'

/** The buttons that a page draws where the system's own are gone. Every page has them, so that none can trap the person. */
export function installWindowControls({
  hub,
  windows,
  mainWindow,
}: {
  hub: Hub
  windows: Windows
  mainWindow: () => AppWindow | undefined
}) {
  const control = (channel: string, act: (window: AppWindow) => void) =>
    hub.answer(channel, (from) => {
      const window = windowOf(from)
      if (window) act(window)
      return window !== undefined
    })

  control('window:minimize', (window) => window.set('minimised'))
  control('window:toggle-maximize', (window) => window.set(window.state().maximised ? 'normal' : 'maximised'))
  control('window:close', (window) => window.close())
  hub.answer('window:state', (from) => ({ maximized: windowOf(from)?.state().maximised ?? false }))

  function windowOf({ page }: Sender): AppWindow | undefined {
    const window = windows.holding(page) ?? mainWindow()
    return window?.alive() ? window : undefined
  }
}
