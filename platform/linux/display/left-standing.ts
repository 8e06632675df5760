import type { Size } from '../../geometry.ts'
import type { Display } from './display.ts'

/** Tells the next start of the app which window this one leaves behind. */
const NAME = 'KIV_WINDOW_LEFT_STANDING'
const includeInferiors = 1
const retainTemporary = 2
const allTemporary = 0
const above = 0

/**
 * Has a window stay on the screen when this process ends, with a still picture of what it shows now. Its close button works
 * all the same: a window that hears no such wish is closed by force.
 */
export function leaveStanding({ X, atoms, setNumbers }: Display, window: number, depth: number, size: Size) {
  const { width, height } = size
  const [picture, pen] = [X.AllocID(), X.AllocID()]
  X.CreatePixmap(picture, window, depth, width, height)
  X.CreateGC(pen, window, { subwindowMode: includeInferiors, graphicsExposures: 0 })
  X.CopyArea(window, picture, pen, 0, 0, 0, 0, width, height)
  X.ChangeWindowAttributes(window, { backgroundPixmap: picture })
  X.ClearArea(window, 0, 0, 0, 0, 0)
  X.DeleteProperty(window, atoms.WM_PROTOCOLS)
  setNumbers(window, atoms._MARLZELK_DATA, X.atoms.CARDINAL, [window])
  X.SetCloseDownMode(retainTemporary)
  process.env[NAME] = `${window}`
}

/** The window that the app left standing before it started again, until this start has one of its own to show. */
export function standingWindow({ X, atoms, property }: Display) {
  const window = Number(process.env[NAME])
  delete process.env[NAME]
  let isThere = window > 0
  // The start that should have removed one was killed before it showed anything.
  if (!isThere) X.KillClient(allTemporary)

  return {
    isThere: () => isThere,
    /** Over the new window, which has yet to draw itself. */
    raise: () => X.ConfigureWindow(window, { stackMode: above }),
    async remove() {
      if (!isThere) return
      isThere = false
      // Closed by the person, its number may be another program's by now.
      const mark = await property(window, atoms._MARLZELK_DATA)
      if (mark?.length === 4 && mark.readUInt32LE() === window) X.KillClient(window)
    },
  }
}
