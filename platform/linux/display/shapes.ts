import type { Size } from '../../geometry.ts'
import type { Display } from './display.ts'

interface ShapeExtension {
  readonly Op: { readonly Set: number }
  readonly Kind: { readonly Bounding: number }
  Rectangles(
    op: number,
    kind: number,
    window: number,
    x: number,
    y: number,
    rows: [number, number, number, number][],
  ): void
}

/** Cuts the window's corners off. */
export async function roundCorners(display: Display, window: number, { width, height }: Size, radius: number) {
  const shape = await display.extension<ShapeExtension>('shape')
  if (!shape) return
  const round = Math.min(radius, Math.floor(width / 2), Math.floor(height / 2))
  const rows: [number, number, number, number][] = [[0, round, width, height - 2 * round]]
  for (let row = 0; row < round; row += 1) {
    const cut = Math.round(round - Math.sqrt(round ** 2 - (round - row - 0.5) ** 2))
    rows.push([cut, row, width - 2 * cut, 1], [cut, height - row - 1, width - 2 * cut, 1])
  }
  shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, rows)
}

/** Shows the top left part of a window alone. */
export async function showOnly(display: Display, window: number, { width, height }: Size) {
  const shape = await display.extension<ShapeExtension>('shape')
  shape?.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, [[0, 0, width, height]])
}
