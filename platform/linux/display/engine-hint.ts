import x11 from 'x11'
import type { Off } from '../../events.ts'
import type { Display } from './display.ts'

const { PropertyChange, StructureNotify } = x11.eventMask

/**
 * When a page fills the screen, the engine hangs a hint over it that Escape leads back. This keeps the next hint off the
 * screen. The engine's notifications look no different, so it is for that moment alone.
 */
export function createHintHider(display: Display): (page: number) => Off {
  const { X, root, atoms } = display
  const { _NET_WM_WINDOW_TYPE: type, _NET_WM_WINDOW_TYPE_NOTIFICATION: hint } = atoms
  const hidden = X.AllocID()
  X.CreateWindow(hidden, root, -10, -10, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })

  return (page) => {
    const off = display.on(root, ({ name, wid: window, overrideRedirect }) => {
      const fromEngine = display.clientOf(window) === display.clientOf(page)
      if (name !== 'CreateNotify' || !overrideRedirect || !fromEngine) return
      const look = async () => {
        if ((await display.property(window, type))?.readUInt32LE() !== hint) return
        off()
        X.ReparentWindow(window, hidden, 0, 0)
      }
      X.ChangeWindowAttributes(window, { eventMask: PropertyChange | StructureNotify })
      const offWindow = display.on(window, (event) => {
        if (event.name === 'PropertyNotify' && event.atom === type) look()
        if (event.name === 'DestroyNotify') offWindow()
      })
      look()
    })
    return off
  }
}
