import type { InputReport, Page } from '../../../platform/pages.ts'

/** A hand that only rests on the mouse keeps nobody from typing on. */
const COUNTS: ReadonlySet<InputReport['type']> = new Set(['keyDown', 'keyUp', 'mouseDown', 'mouseUp'])

/** When the person last typed or clicked in the window, by the time of day; 0 while there is no window. */
export function createLastInput({
  page,
  now = Date.now,
}: {
  /** The one in the window now. It has more than one in its life. */
  readonly page: () => Pick<Page, 'on'> | undefined
  readonly now?: () => number
}) {
  const heard = new WeakSet<object>()
  let last = 0

  return () => {
    const shown = page()
    if (shown && !heard.has(shown)) {
      heard.add(shown)
      shown.on('input', ({ type }) => {
        if (COUNTS.has(type)) last = now()
      })
      // Somebody may have typed until just now.
      last = now()
    }
    return last
  }
}
