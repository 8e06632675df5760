import type { Picture, Pictures } from '../../../platform/pictures.ts'

/** The colours of bots, as menus show them. Places have six of them. */
const COLORS: Readonly<Record<string, string>> = {
  green: '#009957',
  blue: '#377fe6',
  red: '#d94b52',
  orange: '#e78531',
  purple: '#8057c8',
  cyan: '#0ea5c6',
  pink: '#d84f8b',
  yellow: '#d8a729',
  teal: '#01a492',
  coral: '#e5634e',
  silver: '#a8adb4',
  chrome: '#b3bac4',
}
/** Twice what a menu shows, so that it is sharp on dense screens. */
const SIZE = 28

/** Draws a dot in the colour of a place or a bot, once for each. */
export function createColorDots(pictures: Pick<Pictures, 'fromPixels'>) {
  const drawn = new Map<string, Picture>()

  return (name: string): Picture | undefined => {
    const color = Object.hasOwn(COLORS, name) ? COLORS[name] : undefined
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
