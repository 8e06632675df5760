import { join } from 'node:path'
import type { MenuItem } from '../../platform/desk.ts'
import type { Picture } from '../../platform/pictures.ts'
import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import { installContextMenu } from '../app/native/context-menu.ts'
import { installDisplayCapture } from '../app/native/display-capture.ts'
import { createLinuxLoginEntry } from '../app/native/login-entry-linux.ts'
import { createLoginItem, installLoginItem } from '../app/native/login-item.ts'
import { createMediaDownloads } from '../app/native/media-downloads.ts'
import { installNeedsYou } from '../app/native/needs-you.ts'
import { type Lent, openSystemTray } from '../app/native/system-tray.ts'
import type { Log } from '../ground/log.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import type { Guard } from '../pages/senders/local-origin.ts'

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
  readonly wayHome: () => readonly MenuItem[]
  readonly t: NativeText
  readonly log: Log
}

/** What the app shows and offers on the desktop itself: tray, context menus, its start with the computer. */
export function wireNative(needs: Needs) {
  const { shell, appWindows, mainWindow, localOrHome, reveal, windowForTray, icon, menuChanged, wayHome, t, log } =
    needs
  const { life, desk, hub, profiles, windows } = shell
  const { packaged } = life.facts
  const entry = createLinuxLoginEntry({ home: life.folder('home'), args: life.args })
  if (packaged) entry.renew()
  const loginItem = createLoginItem({ packaged, entry })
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
  let trayOpened: Promise<unknown> | undefined
  let lent: Lent | undefined
  const addContextMenu = (window: AppWindow, ways: () => readonly MenuItem[] = () => []) =>
    installContextMenu(window, { desk, profile: profiles.get(), downloads: media, wayHome: ways, t, log })

  return {
    addContextMenu,
    loginItem,
    capture,
    media,
    needsYou,
    tray: () => tray,
    /** The desktop's tray may take its time to answer: nothing waits for it. */
    openTray() {
      const shown = { icon, getWindow: windowForTray, onQuit: life.quit, wayHome, t }
      trayOpened = openSystemTray({ desk, log, ...shown }).then((opened) => {
        tray = opened
        tray?.lending(lent)
      })
    },
    /** Whether the person can see the tray's icon now. */
    async isTraySeen(): Promise<boolean> {
      await trayOpened
      return (await tray?.isSeen()) === true
    },
    /** Who uses this computer, and what stops them. It stands in the tray's menu and in the app's, which is always there. */
    lending(next: Lent | undefined) {
      lent = next
      tray?.lending(next)
      menuChanged()
    },
    lent: () => lent?.items,
    watch(window: AppWindow) {
      addContextMenu(window, wayHome)
      needsYou.watch(window)
    },
  }
}
