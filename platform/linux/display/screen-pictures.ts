import type { Desk, Screen } from '../../desk.ts'
import type { Box } from '../../geometry.ts'
import type { Pictures } from '../../pictures.ts'
import type { Display } from './display.ts'
import type { Screens } from './screens.ts'
import { seenPixels } from './seen-pixels.ts'

/** Lists what can be captured: the monitors, each with a small picture of what it shows now. */
export function createScreenPictures({
  display,
  screens,
  pictures,
}: {
  display: Display
  screens: Screens
  pictures: Pictures
}): Desk['screens'] {
  return (thumbnail) =>
    Promise.all(
      screens.all().map(async ({ id, box }, at): Promise<Screen> => {
        const wanted = thumbnail.width > 0 && thumbnail.height > 0
        const shown = wanted ? await pictureOf(box) : pictures.read(new Uint8Array())
        const shrink = Math.min(1, thumbnail.width / box.width, thumbnail.height / box.height)
        const size = { width: Math.round(box.width * shrink), height: Math.round(box.height * shrink) }
        return { id, name: `Screen ${at + 1}`, displayId: id, thumbnail: shown.empty() ? shown : shown.resize(size) }
      }),
    )

  async function pictureOf(box: Box) {
    const [x = 0, y = 0, width = 0, height = 0] = [box.x, box.y, box.width, box.height].map((points) =>
      Math.round(points * screens.scale),
    )
    return pictures.fromPixels(await seenPixels(display, display.root, { x, y, width, height }), { width, height })
  }
}
