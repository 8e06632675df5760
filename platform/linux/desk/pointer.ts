import type { Off } from '../../events.ts'
import type { Point } from '../../geometry.ts'
import type { AppWindow } from '../../windows.ts'
import type { Display } from '../display/display.ts'
import type { Surfaces } from '../display/surface.ts'
import type { EnginePage } from '../pages/engine-page.ts'

/** What menus need to know of the screen around them. */
export interface Pointer {
  /** Tells of each mouse button pressed, in whatever window of whatever app. */
  onPress(run: (right: boolean) => void): Off
  /** Keeps the engine's own lists over this window closed, which would get the clicks. */
  withoutLists(window: AppWindow): Off
  /** Where the window's content begins on the screen. */
  corner(window: AppWindow): Promise<Point>
}

export function watchPointer({
  display,
  surfaces,
  scale,
}: {
  display: Display
  surfaces: Surfaces
  scale: () => number
}): Pointer {
  const { X, root, ask } = display
  return {
    onPress: surfaces.onPress,
    withoutLists(window) {
      const off = (window.page as EnginePage).surface().then(surfaces.withoutLists)
      return () => void off.then((run) => run())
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
