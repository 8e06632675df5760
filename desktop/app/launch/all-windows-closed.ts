import type { Life } from '../../../platform/life.ts'
import type { AppWindow } from '../../../platform/windows.ts'

/**
 * Quits the app when its last window has closed: never while it starts, never on macOS, never while it should stay. It
 * looks at each closing window, since those that float beside the app can outlive its last one.
 */
export function createAllWindowsClosedQuit({
  life,
  platform,
  allWindows,
  stayOpen,
}: {
  life: Life
  platform: NodeJS.Platform
  allWindows: () => AppWindow[]
  stayOpen: () => boolean
}) {
  let startupSettled = false

  const maybeQuit = () => {
    if (platform === 'darwin' || !startupSettled || stayOpen() || allWindows().length > 0) return
    life.quit()
  }
  life.on('no-windows', maybeQuit)
  life.on('window', (window) => window.on('closed', maybeQuit))

  return {
    settleStartup() {
      startupSettled = true
      maybeQuit()
    },
  }
}
