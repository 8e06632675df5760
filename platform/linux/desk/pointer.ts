import type { Off } from '../../events.ts'
import type { AppWindow, Point } from '../../windows.ts'
import type { Display } from '../display/display.ts'
import type { EnginePage } from '../pages/engine-page.ts'

/** What menus need to know of the screen around them. */
export interface Pointer {
  /** Tells of each mouse button pressed, in whatever window of whatever app. */
  onPress(run: () => void): Off
  /** Where the window's content begins on the screen. */
  corner(window: AppWindow): Promise<Point>
}

const anyButton = 0x1f00
const lookEvery = 25

export function watchPointer({ display, scale }: { display: Display; scale: () => number }): Pointer {
  const { X, root, ask } = display
  return {
    onPress(run) {
      // X tells nobody of clicks in another app's window, short of taking the mouse away from all of them.
      let pressed = true
      const see = ({ keyMask }: { keyMask: number }) => {
        const now = (keyMask & anyButton) !== 0
        if (now && !pressed) run()
        pressed = now
      }
      const look = () => ask<{ keyMask: number }>((done) => X.QueryPointer(root, done as never)).then(see, () => {})
      const looking = setInterval(look, lookEvery).unref()
      return () => clearInterval(looking)
    },
    async corner(window) {
      const { id } = await (window.page as EnginePage).surface()
      const { destX, destY } = await ask<{ destX: number; destY: number }>((done) =>
        X.TranslateCoordinates(id, root, 0, 0, done as never),
      )
      return { x: Math.round(destX / scale()), y: Math.round(destY / scale()) }
    },
  }
}
