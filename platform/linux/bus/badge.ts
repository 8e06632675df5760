import type { Bus } from './bus.ts'

/** Shows a count on the app's icon in docks that have one. `entry` names the app's desktop entry. */
export function createBadge({ bus, entry }: { bus: Bus; entry: string }) {
  let shown = 0
  let off: (() => void) | undefined

  return {
    /** 0 takes the count away. */
    setBadge(count: number) {
      if (count === shown) return
      shown = count
      off?.()
      off = bus.connected((connection) => {
        const looks = [
          ['count', ['x', shown]],
          ['count-visible', ['b', shown > 0]],
        ]
        const face = 'com.canonical.Unity.LauncherEntry'
        connection.sendSignal('/badge', face, 'Update', 'sa{sv}', [`application://${entry}.desktop`, looks])
      })
    },
  }
}
