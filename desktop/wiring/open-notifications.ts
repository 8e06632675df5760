import { calmFile } from '../ground/calm-file.ts'
import { realClock } from '../ground/clock.ts'
import { jsonFile } from '../ground/json-file.ts'
import { type BannerPlace, createBannerClicks } from '../presence/notifications/banner-clicks.ts'
import { readBotPicture } from '../presence/notifications/bot-picture.ts'
import { createNotifications } from '../presence/notifications/notifications.ts'
import { createSystemAnswers } from '../presence/notifications/system-answers.ts'
import { createWindowsSwitch } from '../presence/notifications/windows-switch.ts'
import type { Everywhere } from './everywhere.ts'

export interface NotificationNeeds extends Everywhere {
  /** Brings the app to the front. */
  readonly reveal: () => void
  /** The place whose page stands at an address. */
  readonly placeAt: (url: string) => BannerPlace | undefined
}

/** Makes what shows the bots' notes, once a page first asks for it. */
export function openNotifications({
  shell: { desk, pictures },
  path,
  cookieRequests,
  localServer,
  mainWindow,
  switching: { clicks: placeClicks, there },
  reveal,
  placeAt,
}: NotificationNeeds) {
  const { platform } = process
  const clock = realClock

  const clicks = createBannerClicks({
    reveal,
    shown() {
      const page = mainWindow.current()?.page
      return page?.loading() ? undefined : page?.url()
    },
    placeAt,
    turn: placeClicks.turn,
    waiting: there.click,
    clock,
  })
  const notifications = createNotifications({
    desk,
    answers: createSystemAnswers({
      platform,
      file: calmFile(jsonFile(path('desktop-notifications.json'))),
      supported: desk.showsNotes,
      windowsOff: createWindowsSwitch({ clock }),
    }),
    clicks,
    reveal,
    pictureOf(address, origin) {
      const isHere = origin === mainWindow.localOrigin()
      const fetch = isHere
        ? (url: string, init: RequestInit) => localServer.request(url.slice(origin.length), init)
        : cookieRequests.fetch
      return readBotPicture(address, { origin, fetch, pictures, clock })
    },
    platform,
    clock,
  })
  return { notifications, clicks }
}
