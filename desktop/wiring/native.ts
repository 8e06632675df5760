import { join } from 'node:path'
import type { Picture } from '../../platform/pictures.ts'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { AppWindows } from '../launch/app-windows.ts'
import type { Log } from '../launch/launch-log.ts'
import { installContextMenu } from '../native/context-menu.ts'
import { installDisplayCapture } from '../native/display-capture.ts'
import { createLinuxLoginEntry } from '../native/login-entry-linux.ts'
import { createLoginItem, installLoginItem } from '../native/login-item.ts'
import { createMediaDownloads } from '../native/media-downloads.ts'
import { installNeedsYou } from '../native/needs-you.ts'
import { openSystemTray } from '../native/system-tray.ts'
import type { Guard } from '../senders/local-origin.ts'
import type { NativeText } from '../words/native-text.ts'

interface Needs {
  readonly shell: Shell
  readonly appWindows: AppWindows
  readonly mainWindow: () => AppWindow | undefined
  readonly localOrHome: Guard
  /** Brings the app forward. */
  readonly reveal: () => void
  /** What the tray's Open shows; it makes a window where there is none. */
  readonly windowForTray: () => AppWindow | undefined
  readonly icon: Picture
  readonly menuChanged: () => void
  readonly t: NativeText
  readonly log: Log
}

/** What people expect of an app beside its window. */
export function wireNative(needs: Needs) {
  const { shell, appWindows, mainWindow, localOrHome, reveal, windowForTray, icon, menuChanged, t, log } = needs
  const { life, desk, hub, profiles, windows } = shell
  const loginItem = createLoginItem({
    packaged: life.facts.packaged,
    entry: createLinuxLoginEntry({ home: life.folder('home'), args: life.args }),
  })
  installLoginItem({ hub, guard: localOrHome, loginItem, changed: menuChanged })
  const capture = installDisplayCapture(shell)
  const media = createMediaDownloads({
    desk,
    openFolder: join(life.folder('temp'), 'marlzelk-open-media'),
    saveFolder: () => life.folder('downloads'),
    t,
    log,
  })
  const needsYou = installNeedsYou({ hub, windows, setAside: appWindows.setAside, mainWindow, bringForward: reveal })
  let tray: Awaited<ReturnType<typeof openSystemTray>>

  return {
    loginItem,
    capture,
    media,
    needsYou,
    tray: () => tray,
    /** The desktop's tray may take its time to answer: nothing waits for it. */
    openTray() {
      void openSystemTray({ desk, icon, getWindow: windowForTray, onQuit: life.quit, t, log }).then((opened) => {
        tray = opened
      })
    },
    watch(window: AppWindow) {
      installContextMenu(window, { desk, profile: profiles.get(), downloads: media, t, log })
      needsYou.watch(window)
    },
  }
}
