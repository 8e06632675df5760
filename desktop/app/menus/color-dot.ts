import type { Picture, Pictures } from '../../../platform/pictures.ts'

/** The colours of places, as menus show them. */
const PLACE_COLORS: Readonly<Record<string, string>> = {
  blue: '#377fe6',
  teal: '#01a492',
  purple: '#8057c8',
  orange: '#e78531',
  red: '#d94b52',
  yellow: '#d8a729',
}
/** Twice what a menu shows, so that it is sharp on dense screens. */
const SIZE = 28

/** Draws a dot in a place's colour, once for each. */
export function createColorDots(pictures: Pick<Pictures, 'fromPixels'>) {
  const drawn = new Map<string, Picture>()

  return (name: string): Picture | undefined => {
    const color = Object.hasOwn(PLACE_COLORS, name) ? PLACE_COLORS[name] : undefined
    if (!color) return undefined
    const dot = drawn.get(name) ?? pictures.fromPixels(dotPixels(color, SIZE), { width: SIZE, height: SIZE })
    drawn.set(name, dot)
    return dot
  }
}

/** A filled circle with a soft edge, as rows of red, green, blue and alpha. */
function dotPixels(color: string, size: number, diameter = size * 0.72): Uint8Array {
  const [red = 0, green = 0, blue = 0] = color.match(/[0-9a-f]{2}/gi)?.map((pair) => Number.parseInt(pair, 16)) ?? []
  const pixels = new Uint8Array(size * size * 4)
  for (let at = 0; at < size * size; at += 1) {
    const [x, y] = [at % size, Math.floor(at / size)]
    const distance = Math.hypot(x + 0.5 - size / 2, y + 0.5 - size / 2)
    const covered = Math.min(1, Math.max(0, diameter / 2 + 0.5 - distance))
    pixels.set([red, green, blue, Math.round(covered * 255)], at * 4)
  }
  return pixels
}
