import { join } from 'node:path'
import type { GoneReason } from '../../platform/pages.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { readJson } from '../ground/requests.ts'
import { reasonOf } from '../ground/steps.ts'
import { appendCrash, CRASH_LOG, type Crash, crashLine } from '../presence/telemetry/crash-log.ts'
import { createLaunchRecord } from '../presence/telemetry/launch-record.ts'
import type { Everywhere } from './everywhere.ts'

const HAND_OVER_MS = 5_000

/** What is told of launches, crashes and use: to this computer's server, a log, and the makers where the person lets them hear it. */
export function wireTelemetry(needs: Everywhere & { launching: Launching }) {
  const { shell, launch, launching, times, stages, localServer, mainWindow, log } = needs
  const { life } = shell
  const { hidden } = launching

  const record = createLaunchRecord({
    times,
    launchId: launch.id,
    appVersion: life.facts.version,
    hidden,
    async send(part) {
      const signal = AbortSignal.timeout(HAND_OVER_MS)
      const answer = await localServer.request('/api/diagnostics/launch', { method: 'POST', json: part, signal })
      return Object(await readJson(answer)).json
    },
  })

  const makers = onFirstUse(async () => {
    const { openTelemetry } = await import('./open-telemetry.ts')
    return openTelemetry(needs)
  })

  function crashed(crash: Crash) {
    const line = crashLine(crash)
    if (line) appendCrash(join(life.folder('logs'), CRASH_LOG), line)
  }
  const inLog = (reason: GoneReason) => (reason === 'out-of-memory' ? 'oom' : reason)
  life.on('page-gone', ({ page, reason: why, exitCode }) => {
    if (launch.quitting) return
    const reason = inLog(why)
    const isMainWindow = page === mainWindow.current()?.page
    crashed({ kind: 'page', isMainWindow, reason, exitCode })
    if (isMainWindow && reason !== 'clean-exit') stages.reached('page_crashed', { reason })
  })
  life.on('helper-gone', ({ kind: type, reason, exitCode }) => {
    if (!launch.quitting) crashed({ kind: 'helper', type, reason: inLog(reason), exitCode })
  })
  process.on('uncaughtExceptionMonitor', (error, origin) => crashed({ kind: 'main', error, origin }))

  return {
    /** Once the data folder is taken, since its settings say whether the makers may hear anything. */
    start: () => void makers.open().catch((error) => log(`what the makers hear: ${reasonOf(error)}`)),
    usageChosen: () => makers.opened()?.usageChosen(),
    serverReady() {
      times.mark('serverReady')
      if (hidden || times.marks.windowShown !== undefined) record.startIsOver()
    },
    windowMade(window: AppWindow) {
      times.mark('windowMade')
      window.page.on('started', ({ frame, inPlace }) => {
        if (frame.main && !inPlace) times.mark('windowNavigated')
      })
      window.on('show', () => {
        times.mark('windowShown')
        record.startIsOver()
      })
    },
  }
}
