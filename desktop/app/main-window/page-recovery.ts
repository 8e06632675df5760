import type { Page } from '../../../platform/pages.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'

/** A page can die of what it shows: so long passes before it is tried once more. */
const BETWEEN_MS = 10_000

/** Shows a page again whose process ended, unless something else was loaded in its place. */
export function recoverPage(
  page: Page,
  {
    isLeft,
    openPlace,
    clock = realClock,
    log,
  }: {
    /** Whether the person has left for another place: the end of the page then ended the way there, too. */
    isLeft: (url: string) => boolean
    openPlace: () => void
    clock?: Clock
    log: Log
  },
) {
  let earliest = 0
  let callOff = () => {}
  page.on('started', ({ frame }) => {
    if (frame.main) callOff()
  })
  // No guard is in time for that: a site in a frame of the page's can leave the person with a white window.
  page.on('navigated', ({ url }) => {
    if (url === 'about:blank') openPlace()
  })
  page.on('gone', ({ reason }) => {
    if (reason === 'clean-exit') return
    log(`the window's page ended (${reason}); it is loaded again`)
    const pause = Math.max(0, earliest - clock.now())
    earliest = clock.now() + pause + BETWEEN_MS
    callOff()
    callOff = clock.after(pause, () => {
      if (!page.alive() || page.loading()) return
      if (isLeft(page.url())) openPlace()
      else page.load(page.url()).catch(() => {})
    })
  })
}
