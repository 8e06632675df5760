import type { Size } from '../../../platform/geometry.ts'
import { appKey } from './names.ts'

const COLOURS = [0x4f5bd5, 0x0f766e, 0xb45309, 0x9d174d, 0x1d4ed8, 0x6d28d9, 0x15803d]
const WHITE = 0xffffff
const COLUMNS = 5
const ROWS = 7
/** Seven rows from the top, a byte each, whose lowest five bits are the row's cells from left to right. */
const GLYPHS: Readonly<Record<string, string>> = {
  0: '0e11131519110e',
  1: '040c040404040e',
  2: '0e11010204081f',
  3: '1f02040201110e',
  4: '02060a121f0202',
  5: '1f101e0101110e',
  6: '0608101e11110e',
  7: '1f010204080808',
  8: '0e11110e11110e',
  9: '0e11110f01020c',
  A: '0e11111f111111',
  B: '1e11111e11111e',
  C: '0e11101010110e',
  D: '1e11111111111e',
  E: '1f10101e10101f',
  F: '1f10101e101010',
  G: '0e11101711110f',
  H: '1111111f111111',
  I: '0e04040404040e',
  J: '0702020202120c',
  K: '11121418141211',
  L: '1010101010101f',
  M: '111b1515111111',
  N: '11111915131111',
  O: '0e11111111110e',
  P: '1e11111e101010',
  Q: '0e11111115120d',
  R: '1e11111e141211',
  S: '0f10100e01011e',
  T: '1f040404040404',
  U: '1111111111110e',
  V: '11111111110a04',
  W: '1111111515150a',
  X: '11110a040a1111',
  Y: '11110a04040404',
  Z: '1f01020408101f',
}

/** What stands on the tile of an app without a picture: its name's first letter, where that is one of these. */
export function tileLetter(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined
  const [first = ''] = name.normalize('NFD').replace(/\p{M}/gu, '').trimStart()
  const letter = first.toUpperCase()
  return Object.hasOwn(GLYPHS, letter) ? letter : undefined
}

/** A rounded tile in the app's own colour with its letter, as rows of red, green, blue and alpha. */
export function letterTile({ id, name, side }: { id: string; name: string; side: number }): [Uint8Array, Size] {
  const pixels = Buffer.alloc(side * side * 4)
  const colour = COLOURS[Number.parseInt(appKey(id).slice(0, 8), 16) % COLOURS.length] ?? 0
  const glyph = Buffer.from(GLYPHS[tileLetter(name) ?? ''] ?? '', 'hex')
  const inset = side * 0.1
  const tile = side - 2 * inset
  const radius = tile * 0.225
  const cell = Math.floor(tile * 0.075)
  const left = Math.round((side - COLUMNS * cell) / 2)
  const top = Math.round((side - ROWS * cell) / 2)
  /** How far a point lies outside of what the corners leave straight. */
  const beyond = (at: number) => Math.max(inset + radius - (at + 0.5), at + 0.5 - (side - inset - radius), 0)
  const isInk = (x: number, y: number) => {
    const [column, row] = [Math.floor((x - left) / cell), Math.floor((y - top) / cell)]
    return column >= 0 && column < COLUMNS && (((glyph[row] ?? 0) >> (COLUMNS - 1 - column)) & 1) === 1
  }

  for (let y = 0; y < side; y += 1) {
    for (let x = 0; x < side; x += 1) {
      const covered = Math.min(Math.max(radius - Math.hypot(beyond(x), beyond(y)) + 0.5, 0), 1)
      if (covered === 0) continue
      const at = (y * side + x) * 4
      pixels.writeUIntBE(isInk(x, y) ? WHITE : colour, at, 3)
      pixels[at + 3] = Math.round(covered * 255)
    }
  }
  return [pixels, { width: side, height: side }]
}
