import { join } from 'node:path'
import type { AppWindow } from '../../platform/windows.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import { jsonFile } from '../ground/json-file.ts'
import { succeeds } from '../ground/steps.ts'
import { desktopPrivacy, isSilenced } from '../pages/files/privacy-switches.ts'
import { createCollector } from '../presence/telemetry/collector.ts'
import { createDailyCheckIn } from '../presence/telemetry/daily-check-in.ts'
import { createLaunchAnalytics } from '../presence/telemetry/launch-analytics.ts'
import type { Everywhere } from './everywhere.ts'

/** The day may change while the window stays open. */
const CHECK_MS = 600_000

/** What the makers hear, as far as the person lets them. Nothing where the app has nobody to tell. */
export function openTelemetry({
  shell: { life, profiles, windows },
  env,
  launching: { lastVersion },
  defaultDir,
  lease,
  preferences,
  appWindows,
  stages,
}: Everywhere & { launching: Launching }) {
  const { packaged, version } = life.facts
  const send = isSilenced({ packaged, env }) ? undefined : createCollector({ env, fetch: profiles.get().fetch })
  if (!send) {
    stages.hearAll(() => {})
    return { usageChosen() {} }
  }

  /** What the person forbade in the usual folder, they forbade this app: other workspaces begin without their choices. */
  const privacy = () => {
    const [usual, here] = [defaultDir, lease.dir()].map((dir) =>
      desktopPrivacy(jsonFile(join(dir, 'config.json')).read, env),
    )
    if (!usual || !here) return undefined
    return {
      ...here,
      usageData: here.usageData && usual.usageData,
      dailyCheckin: here.dailyCheckin && usual.dailyCheckin,
    }
  }
  const analytics = createLaunchAnalytics({
    send,
    env,
    choice: preferences.analytics,
    privacy,
    analyticsId: preferences.analyticsId,
    lastVersion,
    version,
  })
  stages.hearAll(analytics.stage)

  const checkIn = createDailyCheckIn({ send, prefs: preferences, privacy, windows: appWindows.all, version })
  const check = () => void succeeds(checkIn.check())
  const watch = (window: AppWindow) => {
    for (const event of ['show', 'restore', 'painted'] as const) window.on(event, check)
  }
  windows.all().forEach(watch)
  life.on('window', watch)
  life.on('focus', check)
  setInterval(check, CHECK_MS).unref()
  check()

  return { usageChosen: analytics.chosen }
}
