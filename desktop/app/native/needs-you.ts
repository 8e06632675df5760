import type { Hub } from '../../../platform/hub.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import type { Clock } from '../../ground/clock.ts'
import { createNeedsYouPill } from './needs-you-pill.ts'

/** Joins the pill to the main window, whose page owns the list of what waits and carries out the answers. */
export function installNeedsYou({
  hub,
  mainWindow,
  bringForward,
  ...needs
}: {
  hub: Hub
  windows: Windows
  /** Keeps a window from counting as one of the app's. */
  setAside: (window: AppWindow) => void
  /** The living main window. */
  mainWindow: () => AppWindow | undefined
  bringForward: () => void
  clock?: Clock
}) {
  const pill = createNeedsYouPill({
    ...needs,
    onAction(id, action) {
      if (action === 'open' || action === 'reply') bringForward()
      mainWindow()?.page.send('needs-you:action', { id, action })
    },
  })
  hub.hear('desktop:needs-you', ({ page }, view) => {
    if (page === mainWindow()?.page) pill.show(view)
  })

  return {
    /** The pill shows while this window doesn't have the keyboard. */
    watch(window: AppWindow) {
      window.on('focus', () => pill.setAppFocused(true))
      window.on('blur', () => pill.setAppFocused(false))
      // A page's list goes with it: nobody would hear the answers any more.
      window.page.on('navigated', () => pill.show(undefined))
      window.on('closed', () => pill.show(undefined))
    },
    close: pill.close,
  }
}
