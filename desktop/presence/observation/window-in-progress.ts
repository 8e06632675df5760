import type { Category } from './categories.ts'
import { type DesktopEvent, desktopEvent, type Segment, WINDOW_MS } from './observed-window.ts'

/** Less says nothing of a routine. */
const MIN_OBSERVED_S = 60

/** Adds what is observed up in windows that begin at whole multiples of their length. */
export function createWindowInProgress(
  /** A window is over. Without an event, too little of it was observed. */
  ended: (event: DesktopEvent | undefined) => void,
) {
  let current: { readonly start: number; readonly segments: Segment[] } | undefined

  let latest = 0

  /** Answers the window that a moment lies in, and ends the one before. */
  function at(time: number) {
    // The clock was set back: this time comes again, and would be counted twice.
    if (time < latest) current = undefined
    latest = time
    const start = Math.floor(time / WINDOW_MS) * WINDOW_MS
    if (current?.start === start) return current
    const before = current
    current = { start, segments: [] }
    if (before) end(before)
    return current
  }

  function end({ start, segments }: NonNullable<typeof current>) {
    const event = desktopEvent(start, segments)
    const { active_s, idle_s } = event.context.desktop
    ended(active_s + idle_s < MIN_OBSERVED_S ? undefined : event)
  }

  return {
    /** Ends a window whose time is over, also while nothing is observed. */
    roll: (now: number) => void at(now),
    /** A stretch that crosses a window's end belongs to both. */
    observe(from: number, to: number, category: Category | undefined) {
      for (let begin = from; begin < to; ) {
        const { start, segments } = at(begin)
        const end = Math.min(to, start + WINDOW_MS)
        segments.push({ s: (end - begin) / 1_000, category })
        begin = end
      }
    },
    drop() {
      current = undefined
    },
  }
}
