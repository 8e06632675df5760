import type { Clock } from '../../ground/clock.ts'

/** So long a new document has to say what it offers. Pages of older releases never do. */
export const OFFER_GRACE_MS = 5_000

/** Whether the page in the window draws the window's frame. One that doesn't say so gets the window that it knows. */
export function createWindowFrame({ clock, changed }: { clock: Clock; changed: (drawn: boolean) => void }) {
  let drawn = true
  let callOff = () => {}

  function say(next: boolean) {
    callOff()
    if (next === drawn) return
    drawn = next
    changed(drawn)
  }
  function newDocument() {
    callOff()
    // The word of a page can bring the frame back at any time, so nobody waits for it.
    if (drawn) callOff = clock.after(OFFER_GRACE_MS, () => say(false))
  }
  return {
    drawn: () => drawn,
    say,
    newDocument,
    /** `framed`: as the window was made. */
    newWindow(framed: boolean) {
      drawn = framed
      newDocument()
    },
    end: () => callOff(),
  }
}
