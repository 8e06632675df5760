import type { Page } from '../../../platform/pages.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'

/** A page can die of what it shows: so long passes before it is tried once more. */
const BETWEEN_MS = 10_000

/**
 * Settles once a page shows something. Answers true where it can't: some of its own files didn't come, and its server is within
 * reach again. The engine drops what pages still ask for whenever the computer gets an address in a network, as just after
 * the person has logged in, and says that such a page has loaded.
 */
const LACKS_FILES = `new Promise((done) => {
  const root = document.getElementById('root')
  const isMissing = ({ name, responseStatus }) => responseStatus === 0 && name.startsWith(location.origin + '/')
  const answers = () => fetch('/', { method: 'HEAD' }).then(({ status }) => status < 500, () => false)
  async function look() {
    if (!root || root.firstElementChild) return done(false)
    if (performance.getEntriesByType('resource').some(isMissing) && (await answers())) return done(!root.firstElementChild)
    setTimeout(look, 1000)
  }
  setTimeout(look, 1000)
})`

/** Shows a page again whose process ended, or that stays empty, unless something else was loaded in its place. */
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
    if (reason !== 'clean-exit') showAgain(`ended (${reason})`)
  })
  page.on('finished', () => {
    page.run(LACKS_FILES).then(
      (lacks) => lacks === true && showAgain('lacks some of its files'),
      () => {},
    )
  })

  function showAgain(why: string) {
    log(`the window's page ${why}; it is loaded again`)
    const pause = Math.max(0, earliest - clock.now())
    earliest = clock.now() + pause + BETWEEN_MS
    callOff()
    callOff = clock.after(pause, () => {
      if (!page.alive() || page.loading()) return
      if (isLeft(page.url())) openPlace()
      else page.load(page.url()).catch(() => {})
    })
  }
}
