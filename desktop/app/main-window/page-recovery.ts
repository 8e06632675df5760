import type { Page } from '../../../platform/pages.ts'
import { stepAfter } from '../../ground/backoff.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'

/** So long passes before a page is tried once more. It can die of what it shows. */
const DIED_MS = [10_000]
/** What keeps its files away often passes soon: a network comes bit by bit. */
const CUT_OFF_MS = [1_000, 1_000, 2_000, 5_000, 10_000]

const LACKS_FILES = `(async () => {
  const root = document.getElementById('root') ?? document.body
  const isEmpty = () => !root.firstElementChild && !document.body.innerText.trim()
  // Some pages let no other script import theirs.
  let isBarred = false
  document.addEventListener('securitypolicyviolation', () => { isBarred = true }, { once: true })
  const scripts = [...document.querySelectorAll('script[type=module][src]')]
  const run = Promise.all(scripts.map(({ src }) => import(src)))
  if (await run.then(() => true, () => false)) return false
  const answers = () => fetch('/', { method: 'HEAD' }).then(({ status }) => status < 500, () => false)
  do await new Promise((next) => setTimeout(next, 1000))
  while (isEmpty() && !(await answers()))
  return isEmpty() && !isBarred
})()`

/**
 * Whether a page stays empty since its own scripts didn't come, or got no answers. Settles once its server is within reach again.
 * The engine drops what pages still ask for whenever the computer gets an address in a network, as just after the person has
 * logged in, and says that such a page has loaded. Imported once more, a script tells what became of it.
 */
const lacksFiles = (page: Page): Promise<boolean> =>
  page.run(LACKS_FILES).then(
    (lacks) => lacks === true,
    () => false,
  )

/**
 * Asks again for those of the page's own stylesheets that got no answer, and leaves the page as it is. The engine lets nobody read
 * these; one that its server doesn't have can be read, and is empty.
 */
const ASK_FOR_STYLES = `(async () => {
  const isLost = ({ href, sheet }) => {
    try {
      void sheet?.cssRules
      return false
    } catch {
      return URL.parse(href)?.origin === location.origin
    }
  }
  const ask = (link) => new Promise((answered) => {
    for (const end of ['load', 'error']) link.addEventListener(end, answered, { once: true })
    link.href = link.href
  })
  for (let pause = 500; pause < 60_000; pause *= 2) {
    const lost = [...document.querySelectorAll('link[rel=stylesheet]')].filter(isLost)
    if (!lost.length) return
    await new Promise((next) => setTimeout(next, pause))
    await Promise.all(lost.map(ask))
  }
})()`

/** Whether its load was broken off before there was anything to see. */
const BROKEN_OFF = `performance.getEntriesByType('navigation')[0]?.loadEventStart === 0 && !document.body?.innerText.trim()`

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
  /** How often in a row it didn't come whole. */
  let tries = 0
  let callOff = () => {}
  page.on('started', ({ frame }) => {
    if (frame.main) callOff()
  })
  // No guard is in time for that: a site in a frame of the page's can leave the person with a white window.
  page.on('navigated', ({ url }) => {
    if (url === 'about:blank') openPlace()
  })
  page.on('gone', ({ reason }) => {
    if (reason !== 'clean-exit') showAgain(`ended (${reason})`, DIED_MS)
  })
  page.on('finished', async () => {
    page.run(ASK_FOR_STYLES).catch(() => {})
    if (await lacksFiles(page)) showAgain('lacks some of its files', CUT_OFF_MS)
    else tries = 0
  })

  // Escape does so, as in any browser. Nothing would tell the person why their window is empty.
  page.on('stopped', () => {
    if (!page.url().startsWith('http')) return
    page.run(BROKEN_OFF).then(
      (isEmpty) => isEmpty === true && !page.loading() && showAgain('was broken off as it loaded', CUT_OFF_MS),
      () => {},
    )
  })

  function showAgain(why: string, pauses: readonly number[]) {
    tries += 1
    log(`the page ${why}; it is loaded again`)
    const pause = Math.max(0, earliest - clock.now())
    earliest = clock.now() + pause + stepAfter(tries, pauses)
    callOff()
    callOff = clock.after(pause, () => {
      if (!page.alive() || page.loading()) return
      if (isLeft(page.url())) openPlace()
      else page.load(page.url()).catch(() => {})
    })
  }
}
