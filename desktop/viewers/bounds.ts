import * as v from 'valibot'
import type { Box, Size } from '../../platform/geometry.ts'

const finite = v.pipe(v.number(), v.finite())
const boundsForm = v.object({ x: finite, y: finite, width: finite, height: finite })

/** Where a page wants something to lie over its window: in whole points, and never past the window's edge. */
export function normalizeDesktopWorkspaceBounds(rawBounds: unknown, { width, height }: Size): Box {
  if (!v.is(boundsForm, rawBounds)) throw new Error('Desktop workspace bounds are invalid')
  const wanted = {
    x: Math.round(rawBounds.x),
    y: Math.round(rawBounds.y),
    width: Math.round(rawBounds.width),
    height: Math.round(rawBounds.height),
  }
  if (wanted.width < 1 || wanted.height < 1) throw new Error('Desktop workspace bounds are empty')
  const [ownWidth, ownHeight] = [width, height].map((length) => Math.max(Math.floor(length), 1)) as [number, number]
  const x = within(wanted.x, 0, ownWidth - 1)
  const y = within(wanted.y, 0, ownHeight - 1)
  return { x, y, width: within(wanted.width, 1, ownWidth - x), height: within(wanted.height, 1, ownHeight - y) }
}

/** A negative zero would be told apart from zero. */
const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most) + 0
