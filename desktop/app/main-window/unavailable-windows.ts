import type { AppWindow } from '../../../platform/windows.ts'
import type { Log } from '../../ground/log.ts'

/** Remembers which windows say that the server isn't there, and brings them back once it is. */
export function createUnavailableWindows({
  appWindows,
  remoteShown,
  localPage,
  log,
}: {
  appWindows: () => readonly AppWindow[]
  /** Whether the window shows another place, which this server has nothing to do with. */
  remoteShown: () => boolean
  localPage: () => string
  log: Log
}) {
  const unavailable = new WeakSet<AppWindow>()

  return {
    add: (window: AppWindow) => void unavailable.add(window),
    /** A server is ready. A window that can't load it now is tried at the next. */
    async recover() {
      for (const window of appWindows().filter((candidate) => unavailable.has(candidate))) {
        if (remoteShown()) {
          unavailable.delete(window)
          continue
        }
        window.page.load(localPage()).then(
          () => unavailable.delete(window),
          (error) => log(`recovered server window failed to load: ${error.message}`),
        )
      }
    },
  }
}
