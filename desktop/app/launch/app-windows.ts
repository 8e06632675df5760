import type { AppWindow, Windows } from '../../../platform/windows.ts'

export type AppWindows = ReturnType<typeof createAppWindows>

/**
 * The windows that make the app count as open: not those that only float beside it, belong to a saved app, or hold
 * pages out of sight.
 */
export function createAppWindows(windows: Windows) {
  const aside = new WeakSet<AppWindow>()

  return {
    all: () => windows.all().filter((window) => !aside.has(window)),
    /** This window alone doesn't keep the app open, and no link brings it forward. */
    setAside(window: AppWindow) {
      aside.add(window)
    },
  }
}
