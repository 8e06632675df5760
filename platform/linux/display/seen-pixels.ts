import type { Box } from '../../geometry.ts'
import type { Display } from './display.ts'

const wholePixels = 2

/** What a part of a window or of the screen shows now: red, green, blue and alpha. It fails for what lies off the screen. */
export async function seenPixels(
  { X, ask }: Display,
  window: number,
  { x, y, width, height }: Box,
): Promise<Uint8Array> {
  const { data } = await ask<{ data: Buffer }>((done) =>
    X.GetImage(wholePixels, window, x, y, width, height, 0xffffffff, done),
  )
  // The server sends blue first, and nothing in the place of alpha.
  const pixels = new Uint8Array(data.length)
  for (let at = 0; at < data.length; at += 4) {
    pixels[at] = data[at + 2] ?? 0
    pixels[at + 1] = data[at + 1] ?? 0
    pixels[at + 2] = data[at] ?? 0
    pixels[at + 3] = 255
  }
  return pixels
}
