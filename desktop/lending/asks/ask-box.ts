import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { askPromptWords, deviceWord } from '../computer-control/screen/screen-words.ts'
import { readActingBot } from '../loop/job-forms.ts'
import { pause } from '../loop/pause.ts'
import { foreignText } from '../shown/foreign-text.ts'
import type { AskPerson } from './open-asks.ts'

const LOOK_MS = 500
const QUIET_WAIT_MS = 15_000
const QUIET_S = 1
const NAME_MOST = 60
const WHY_MOST = 300

/** Asks the person in a box of the app's own, at a moment when no key that they press for something else can answer it. */
export function createAskBox({
  desk,
  window,
  idle,
  platform = process.platform,
  clock = realClock,
  t,
}: {
  readonly desk: Pick<Desk, 'ask'>
  window(): AppWindow | undefined
  /** Seconds since the person last touched this computer; nothing when it can't tell. */
  idle(): number | undefined
  readonly platform?: NodeJS.Platform
  readonly clock?: Clock
  readonly t: NativeText
}): AskPerson {
  /** Then the card in the chat is right there. */
  const isLookingAt = ({ origin }: RemoteEntry) => {
    const seen = window()
    return seen?.state().focused === true && URL.parse(seen.page.url())?.origin === origin
  }

  return async (place, ask, signal) => {
    if (isLookingAt(place)) return undefined
    const begun = clock.now()
    while (!signal.aborted && (idle() ?? QUIET_S) < QUIET_S && clock.now() - begun < QUIET_WAIT_MS)
      await pause(clock, LOOK_MS, signal)
    if (signal.aborted || isLookingAt(place)) return undefined

    // A Mac closes only a window's own sheet again. Elsewhere the box shows though the app may be in the tray.
    const over = platform === 'darwin' ? window() : undefined
    if (platform === 'darwin' && !over) return undefined
    if (over?.state().visible === false) over.show()
    const bot = readActingBot({ name: ask.bot })?.name ?? t('room.aBot')
    const why = ask.why && foreignText(ask.why, WHY_MOST)
    const words = askPromptWords(
      { ...ask, bot, why },
      { cloud: foreignText(place.name, NAME_MOST), device: deviceWord(platform), t },
    )
    const isAllowed = await agrees(desk, { kind: 'question', ...words, preferred: 0 }, over, signal)
    if (signal.aborted) return undefined
    return isAllowed ? 'turn-on' : 'not-now'
  }
}
