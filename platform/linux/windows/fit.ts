import type { Box, Size } from '../../geometry.ts'

/** Moves and cuts a new window so that it lies on the free part of the screen, its frame included. */
export function fit(box: Size & Partial<Box>, free: Box, frame: Size): Size & Partial<Box> {
  const width = Math.min(box.width, free.width - frame.width)
  const height = Math.min(box.height, free.height - frame.height)
  if (box.x === undefined || box.y === undefined) return { width, height }
  const x = Math.max(free.x, Math.min(box.x, free.x + free.width - frame.width - width))
  const y = Math.max(free.y, Math.min(box.y, free.y + free.height - frame.height - height))
  return { x, y, width, height }
}
