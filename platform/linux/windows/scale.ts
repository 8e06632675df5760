import type { Box } from '../../geometry.ts'

type Sides = Partial<Box>

export type Scale = ReturnType<typeof createScale>

/** Between the app's points and the screen's pixels. */
export function createScale(scale: number) {
  const each = <Given extends Sides>(box: Given, change: (value: number, side: keyof Box) => number): Given =>
    Object.fromEntries(
      sides.flatMap((side) => (box[side] === undefined ? [] : [[side, change(box[side], side)]])),
    ) as Given
  const toPoints = <Given extends Sides>(box: Given): Given => each(box, (value) => Math.round(value / scale))

  return {
    toPoints,
    toPixels: <Given extends Sides>(box: Given): Given => each(box, (value) => Math.round(value * scale)),
    /** What is already where it should be stays to the pixel, although points are coarser. */
    toPixelsFrom(now: Box, wanted: Sides): Sides {
      const shown = toPoints(now)
      return each(wanted, (value, side) => (value === shown[side] ? now[side] : Math.round(value * scale)))
    },
  }
}

const sides = ['x', 'y', 'width', 'height'] as const
