import type { AppWindow } from '../../../platform/windows.ts'
import type { DesktopPrefs } from '../../app/preferences/desktop-prefs.ts'
import { localDay } from '../../ground/local-day.ts'
import type { DesktopPrivacy } from '../../pages/files/privacy-switches.ts'
import { type SendEvent, systemName } from './collector.ts'

interface Needs {
  readonly send: SendEvent
  readonly prefs: Pick<DesktopPrefs, 'checkinId' | 'forgetCheckin' | 'activeDay' | 'setActiveDay'>
  /** Of the workspace in use; nothing while its settings can't be read. */
  readonly privacy: () => DesktopPrivacy | undefined
  readonly windows: () => readonly AppWindow[]
  readonly version: string
  readonly platform?: NodeJS.Platform
  readonly now?: () => number
}

/** Counts the days on which the app is in use here, by an id that stands for nothing else. */
export function createDailyCheckIn({ send, prefs, privacy, windows, version, platform, now = Date.now }: Needs) {
  let onItsWay: string | undefined

  function idNow(): string | undefined {
    const switches = privacy()
    if (!switches) return undefined
    if (switches.dailyCheckin) return prefs.checkinId()
    prefs.forgetCheckin()
    return undefined
  }

  return {
    /** Without a window in view, nothing is even read. */
    async check() {
      const id = windows().some(isInView) ? idNow() : undefined
      if (!id) return
      const at = now()
      const today = localDay(new Date(at))
      if ([onItsWay, prefs.activeDay()].includes(today)) return
      onItsWay = today
      const about = {
        app_version: version,
        platform: 'desktop',
        $os: systemName(platform),
        $geoip_disable: true,
      } as const
      const isTaken = await send({ event: 'app_active', id, at, properties: about })
      // Switched off meanwhile, no day is kept either.
      if (isTaken && idNow()) prefs.setActiveDay(today)
      if (onItsWay === today) onItsWay = undefined
    },
  }
}

function isInView(window: AppWindow): boolean {
  if (!window.alive()) return false
  const { visible, minimised } = window.state()
  return visible && !minimised
}
