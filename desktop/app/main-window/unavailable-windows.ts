import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'

/** Waits before each new try, the last one for all that follow. */
const PAUSES_MS = [1_000, 2_000, 5_000, 15_000]

/** Remembers which windows say that the server isn't there, and brings them back once it is. */
export function createUnavailableWindows({
  appWindows,
  remoteShown,
  localPage,
  errorPage,
  serverReady,
  clock = realClock,
  log,
}: {
  appWindows: () => readonly AppWindow[]
  /** Whether the window shows another place, which this server has nothing to do with. */
  remoteShown: () => boolean
  localPage: () => string
  errorPage: () => string
  serverReady: () => boolean
  clock?: Clock
  log: Log
}) {
  const unavailable = new WeakSet<AppWindow>()
  let failures = 0

  return {
    add: (window: AppWindow) => void unavailable.add(window),
    /** This computer's page didn't load: the window says so in the app's own words, and the page comes back by itself. */
    failed(window: AppWindow) {
      // Told late, it would take the window from where the person has gone.
      if (remoteShown()) return
      unavailable.add(window)
      window.page.load(errorPage()).catch(() => {})
      // A server that is ready already won't tell of it again.
      if (serverReady()) clock.after(PAUSES_MS[failures] ?? 0, recover)
      failures = Math.min(failures + 1, PAUSES_MS.length - 1)
    },
    /** A server is ready. A window that can't load it now is tried at the next. */
    recover,
  }

  async function recover() {
    for (const window of appWindows().filter((candidate) => unavailable.has(candidate))) {
      if (remoteShown()) {
        unavailable.delete(window)
        continue
      }
      window.page.load(localPage()).then(
        () => {
          unavailable.delete(window)
          failures = 0
        },
        (error) => log(`recovered server window failed to load: ${error.message}`),
      )
    }
  }
}
