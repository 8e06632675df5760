// biome-ignore-all lint/style/noNonNullAssertion: every index here is worked out to lie inside its array
import type { Size } from '../../geometry.ts'

/** Each target point's share of the source points from `from` on. */
interface Share {
  readonly from: number
  readonly weights: readonly number[]
}

/** Smaller pictures average the area that each pixel covers; larger ones blend between neighbours. */
export function resizePixels(pixels: Uint8Array, size: Size, target: Size): Uint8Array {
  const across = shares(size.width, target.width)
  const down = shares(size.height, target.height)

  // Colours count by their alpha, or the colour of what can't be seen would show at the edges.
  const narrow = new Float32Array(target.width * size.height * 4)
  for (let y = 0, to = 0; y < size.height; y += 1) {
    for (const { from, weights } of across) {
      let at = (y * size.width + from) * 4
      for (const weight of weights) {
        const alpha = weight * pixels[at + 3]!
        narrow[to]! += pixels[at]! * alpha
        narrow[to + 1]! += pixels[at + 1]! * alpha
        narrow[to + 2]! += pixels[at + 2]! * alpha
        narrow[to + 3]! += alpha
        at += 4
      }
      to += 4
    }
  }

  const result = new Uint8Array(target.width * target.height * 4)
  const row = target.width * 4
  const sums = new Float32Array(row)
  down.forEach(({ from, weights }, y) => {
    sums.fill(0)
    weights.forEach((weight, line) => {
      const start = (from + line) * row
      for (let x = 0; x < row; x += 1) sums[x]! += weight * narrow[start + x]!
    })
    for (let x = 0; x < row; x += 4) {
      const alpha = sums[x + 3]!
      if (alpha === 0) continue
      const to = y * row + x
      for (let colour = 0; colour < 3; colour += 1) result[to + colour] = Math.min(255, sums[x + colour]! / alpha + 0.5)
      result[to + 3] = Math.min(255, alpha + 0.5)
    }
  })
  return result
}

function shares(source: number, target: number): Share[] {
  const step = source / target
  return Array.from({ length: target }, (_, index) =>
    step > 1 ? covered(index * step, step, source) : between((index + 0.5) * step - 0.5, source),
  )
}

function covered(start: number, length: number, source: number): Share {
  const from = Math.floor(start)
  const end = Math.min(source, start + length)
  const weights: number[] = []
  for (let at = from; at < end; at += 1) weights.push((Math.min(at + 1, end) - Math.max(at, start)) / length)
  return { from, weights }
}

function between(point: number, source: number): Share {
  const from = Math.min(Math.max(Math.floor(point), 0), source - 1)
  const part = Math.min(Math.max(point - from, 0), 1)
  return { from, weights: from + 1 < source && part > 0 ? [1 - part, part] : [1] }
}
