import type { Desk, MenuItem, Tray } from '../../../platform/desk.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { bringBack } from './bring-back.ts'

/** The product's name, in every language. */
const NAME = 'Marlzelk'

/** What another area shows in the app's menu, above the app's own items. */
export interface Lent {
  readonly tooltip: string
  /** macOS: some words beside the icon. */
  readonly title?: string
  readonly items: readonly MenuItem[]
}

/** The app's one icon beside the clock; undefined where there can be none. */
export async function openSystemTray({
  desk,
  icon,
  log,
  ...needs
}: { desk: Pick<Desk, 'addTray'>; icon: Picture; log: (line: string) => void } & Omit<TrayNeeds, 'tray'>) {
  try {
    const tray = await desk.addTray(icon, NAME)
    if (tray) return createSystemTray({ tray, ...needs })
    log('system tray unavailable: this desktop shows none')
  } catch (error) {
    log(`system tray unavailable: ${(error as Error).message}`)
  }
  return undefined
}

interface TrayNeeds {
  readonly tray: Tray
  /** The window that Open shows. */
  readonly getWindow: () => AppWindow | undefined
  readonly onQuit: () => void
  /** Stands below Open, while the window shows a place that isn't the person's home. */
  readonly wayHome: () => readonly MenuItem[]
  readonly t: NativeText
}

function createSystemTray({ tray, getWindow, onQuit, wayHome, t }: TrayNeeds) {
  let hidden = false
  let lent: Lent | undefined

  const show = () => {
    const window = getWindow()
    if (!window?.alive()) return false
    hidden = false
    window.setOffTaskbar(false)
    bringBack(window)
    return true
  }
  /** The window can be minimised, or not there at all: nobody would see that it went home. */
  const leadingThere = (item: MenuItem): MenuItem => ({
    ...item,
    click() {
      item.click?.()
      show()
    },
  })
  const relabel = () => {
    if (!tray.alive()) return
    tray.setTooltip(lent?.tooltip ?? NAME)
    tray.setTitle(lent?.title ?? '')
    tray.setMenu([
      ...(lent ? [...lent.items, separator] : []),
      { label: t('native.tray.open'), click: () => void show() },
      ...wayHome().map(leadingThere),
      separator,
      { label: t('native.tray.quit'), click: onQuit },
    ])
  }

  tray.onClick(() => void show())
  relabel()

  return {
    /** Brings the app's window back; false when there is none to bring. */
    show,
    /** Puts the app out of sight, where only this icon is left of it. */
    hide(window: AppWindow) {
      hidden = true
      window.setOffTaskbar(true)
      window.hide()
    },
    isHidden: () => hidden,
    /** A window came up, by whatever way. */
    windowShown(window: AppWindow) {
      hidden = false
      window.setOffTaskbar(false)
    },
    /** Draws the rows again: the language changed, or the place on screen. */
    relabel,
    /** Shows another area's items above the app's own, until it lends none. */
    lending(next: Lent | undefined) {
      lent = next
      relabel()
    },
    /** Whether some panel has the icon, so that the person can see it. */
    isSeen: tray.isSeen,
    destroy() {
      if (tray.alive()) tray.remove()
    },
  }
}

const separator: MenuItem = { kind: 'separator' }
