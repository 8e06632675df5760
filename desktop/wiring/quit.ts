import type { Life } from '../../platform/life.ts'
import { createAllWindowsClosedQuit } from '../app/launch/all-windows-closed.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { installShutdown, quitOnSignals, type ShutdownPlan } from '../app/launch/shutdown.ts'
import type { Log } from '../ground/log.ts'

/** Everything that ends the app: a request to quit, a signal, and the last window that closes. */
export function wireQuit({
  life,
  launch,
  appWindows,
  plan,
  log,
}: {
  life: Life
  launch: LaunchState
  appWindows: AppWindows
  plan: ShutdownPlan
  log: Log
}) {
  const lastWindow = createAllWindowsClosedQuit({
    life,
    platform: process.platform,
    allWindows: appWindows.all,
    stayOpen: () => launch.hiddenStart || launch.quitting,
  })
  installShutdown({
    life,
    begin() {
      launch.quitting = true
    },
    plan,
    log,
  })
  quitOnSignals(life)
  return lastWindow
}
