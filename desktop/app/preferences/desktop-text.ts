import type { Life } from '../../../platform/life.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import type { DesktopPrefs } from './desktop-prefs.ts'

const REST_MS = 200

/** The words of this launch: in the picked language, else that of the page on screen, else the system's. */
export const createDesktopText = (life: Pick<Life, 'locale'>, preferences: Pick<DesktopPrefs, 'language'>) =>
  createNativeText({ saved: preferences.language(), system: life.locale })

/** Draws again, in their order, the words that stay on screen. All others are looked up when they are next drawn. */
export function relabelDesktop({
  menu,
  others,
  title,
  badge,
}: {
  menu: () => void
  /** Trays and boxes. */
  others: readonly ({ relabel(): void } | undefined)[]
  title: () => void
  badge: () => void
}) {
  menu()
  for (const each of others) each?.relabel()
  title()
  badge()
}

/**
 * Draws at once, and what changes soon after in one go. Any page can tell another language thousands of times a second,
 * and all menus would be made anew each time.
 */
export function drawCalmly(draw: () => void, clock: Clock = realClock): () => void {
  let resting = false
  let stale = false

  return function drawn() {
    stale = resting
    if (resting) return
    resting = true
    clock.after(REST_MS, () => {
      resting = false
      if (stale) drawn()
    })
    draw()
  }
}
