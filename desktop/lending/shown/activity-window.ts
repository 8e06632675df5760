import type { Picture } from '../../../platform/pictures.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import { pageAddress } from '../../app/main-window/page-markup.ts'
import { windowBackground } from '../../app/main-window/window-chrome.ts'
import { bringBack } from '../../app/native/bring-back.ts'
import { succeeds } from '../../ground/steps.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'
import type { ActivityEntry } from './activity-log.ts'
import { activityPage } from './activity-page.ts'

/** The one window in which the person reads what was done on this computer. */
export function createActivityWindow({
  windows,
  icon,
  entries,
  words: { t, intlTag },
}: {
  readonly windows: Windows
  readonly icon: Picture
  readonly entries: () => readonly ActivityEntry[]
  readonly words: Pick<NativeWords, 't' | 'intlTag'>
}) {
  let window: AppWindow | undefined

  function open(): AppWindow {
    const made = windows.make({
      title: t('lending.activity.title'),
      box: { width: 560, height: 640 },
      least: { width: 380, height: 280 },
      hidden: true,
      colour: windowBackground(windows.dark()),
      icon,
      partition: 'marlzelk-lending-activity',
      scripts: false,
    })
    made.page.guard(() => false)
    made.page.opening(() => 'refuse')
    made.page.setZoom(windows.zoom())
    return made
  }

  return {
    /** With what was done until now. */
    show() {
      const shown = window?.alive() ? window : open()
      window = shown
      const page = activityPage(entries(), { t, lang: intlTag() })
      void succeeds(shown.page.load(pageAddress(page))).then(() => shown.alive() && bringBack(shown))
    },
    close() {
      if (window?.alive()) window.close()
    },
  }
}
