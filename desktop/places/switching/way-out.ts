import type { Desk } from '../../../platform/desk.ts'
import type { Page } from '../../../platform/pages.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { activeRemote } from '../../ground/saved-places/environments.ts'
import { webOrigin } from '../../ground/web-origin.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** How soon a page is looked at again that may offer nothing, and one that did. */
const [SOON_MS, SELDOM_MS] = [6_000, 30_000]
/** The same while the person is asked about it: once it is there after all, they write there, not in the box. */
const ASKED_MS = 1_000
/** In how many looks in a row it may offer nothing: a slow network takes a while for a whole page. */
const MOST_IN_VAIN = 4
/** Nobody can use a page that has more new documents than that in `SOON_MS`. */
const MOST_DOCUMENTS = 3
/** A page whose process ended more often than that within so long does so again, whenever the person wants to leave it. */
const [MOST_ENDS, LATELY_MS] = [2, 120_000]
/** How long a person who chose to wait is left alone. */
const ASK_AGAIN_MS = 60_000

/** When something happened, and in which place. */
interface Moment {
  readonly id: string | undefined
  readonly at: number
}

/**
 * Asks whether to wait for a saved place or to leave it, for as long as its page hangs, never comes to rest, ends again and
 * again, or has nothing that the person could press: they would have to know the keys of the app's menu.
 */
export function offerWayOut(
  window: AppWindow,
  {
    places,
    desk,
    leave,
    t,
    clock = realClock,
  }: {
    places: Pick<SavedPlaces, 'current'>
    desk: Pick<Desk, 'ask'>
    /** Takes the window to this computer. */
    leave: () => void
    t: NativeText
    clock?: Clock
  },
) {
  const { page } = window
  const place = () => activeRemote(places.current())
  let hangs = false
  let inVain = 0
  let documents: Moment[] = []
  let ends: Moment[] = []
  let question: AbortController | undefined
  let before: string | undefined
  let isCalm = true
  let callOff = () => {}

  page.on('gone', ({ reason }) => {
    if (reason !== 'clean-exit') ends.push(thisMoment())
  })
  for (const end of ['back-again', 'navigated', 'gone', 'destroyed'] as const)
    page.on(end, () => {
      hangs = false
      renew()
    })
  page.on('hung', () => {
    hangs = true
    renew()
  })
  page.on('navigated', () => {
    documents.push(thisMoment())
  })
  page.on('started', lookSoon)
  window.on('focus', () => {
    renew()
    lookSoon()
  })

  /** Where nobody uses the window, or no other place's page is in it, nothing is looked at until that changes. */
  function lookSoon() {
    if (!isCalm) return
    isCalm = false
    lookIn(SOON_MS)
  }

  function lookIn(ms: number) {
    callOff()
    callOff = clock.after(ms, () => void look())
  }

  async function look() {
    const { id, origin } = place() ?? {}
    if (id !== before) inVain = 0
    before = id
    const isInUse = window.alive() && (question !== undefined || window.state().focused)
    if (origin === undefined || !isInUse) {
      isCalm = true
      return renew()
    }
    documents = documents.filter(isLately(SOON_MS))
    const rests = documents.length <= MOST_DOCUMENTS
    inVain = rests && (await offersAnything(page, origin)) ? 0 : inVain + 1
    isCalm = inVain === 0
    renew()
    lookIn(isCalm ? SELDOM_MS : question ? ASKED_MS : SOON_MS)
  }

  function thisMoment(): Moment {
    return { id: place()?.id, at: clock.now() }
  }
  /** What happened in another place says nothing of this one: the person may just go from place to place. */
  function isLately(ms: number) {
    return ({ id, at }: Moment) => id === place()?.id && clock.now() - at < ms
  }

  function endsAgainAndAgain() {
    ends = ends.filter(isLately(LATELY_MS))
    return ends.length > MOST_ENDS
  }

  function renew() {
    const isStuck = window.alive() && place() !== undefined && (hangs || inVain >= MOST_IN_VAIN || endsAgainAndAgain())
    if (isStuck === (question !== undefined)) return
    // Nobody is stuck who is busy elsewhere.
    if (isStuck && !window.state().focused) return
    question?.abort()
    question = isStuck ? new AbortController() : undefined
    if (question) void ask(question.signal)
  }

  async function ask(signal: AbortSignal) {
    while (!signal.aborted) {
      const question = {
        kind: 'warning',
        message: t('native.dialog.hanging.title', { name: place()?.name ?? '' }),
        buttons: [t('native.dialog.hanging.wait'), t('native.dialog.hanging.leave')],
        // Whoever types on finds the words again when the page comes back.
        preferred: 0,
        cancel: 0,
      } as const
      const leaves = (await desk.ask(question, window, signal)) === 1
      if (leaves && !signal.aborted) return leave()
      await wait(clock, ASK_AGAIN_MS)
    }
  }
}

/** Whether the place's page has anything that the person could press. Answers once the page does. */
async function offersAnything(page: Page, origin: string): Promise<boolean> {
  const shown = webOrigin(page.url())
  // This computer's server may have a screen that stands in for the place. An error page leads nowhere.
  if (shown !== origin) return shown !== undefined
  return (await page.run(ANY_CONTROL).catch(() => false)) === true
}

/**
 * Whatever lies over a button takes its clicks. Whoever has read on and scrolled it away can come back to it, unless
 * something lies over all that scrolls. A page can have its buttons within elements of its own. Esc leads out of a film or
 * slides that fill the screen, and of a dialog. The engine shows PDF files with buttons that no script sees.
 */
export const ANY_CONTROL = `
  (function offersAny(root) {
    if (root.contentType === 'application/pdf' || root.querySelector(':modal')) return true
    const controls = root.querySelectorAll('a, button, input, select, textarea, [contenteditable], iframe, frame')
    if ([...controls].some(isInReach)) return true
    return [...root.querySelectorAll('*')].some(({ shadowRoot }) => shadowRoot && offersAny(shadowRoot))

    function isInReach(one) {
      const { x, y, width, height } = one.getBoundingClientRect()
      const { host } = one.getRootNode()
      const top = one.getRootNode().elementFromPoint(x + width / 2, y + height / 2)
      // The words on such a button can be its host's.
      if (top) return one.contains(top) || top === host
      const around = one.parentElement ?? host
      return x >= 0 && (!around || isInReach(around))
    }
  })(document)`
