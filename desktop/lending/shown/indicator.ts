import type { MenuItem, NoteText } from '../../../platform/desk.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { Lent } from '../../app/native/system-tray.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { LendingSummary } from '../grants/summary.ts'
import { deviceName } from './device-name.ts'
import { foreignText } from './foreign-text.ts'
import { type LendingWords, lendingWords, type ScreenWords } from './lending-words.ts'
import { createProblemNotes } from './problem-notes.ts'

interface Needs {
  /** Puts it where the person finds it, also while every window is closed; nothing takes it away. */
  readonly show: (lent: Lent | undefined) => void
  readonly note: (text: NoteText) => unknown
  /** Who may use this computer now, in words; nothing while nobody may. */
  readonly tell: (line: string | undefined) => void
  /** A dot in a bot's colour. */
  readonly dot: (color: string) => Picture | undefined
  readonly pause: () => void
  readonly resume: () => void
  /** The person wants it so. What they see changes once it is so. */
  readonly lendTerminal: (on: boolean) => void
  readonly seeActivity: () => void
  /** Missing until something here can control apps and screen. */
  readonly screen?: (ScreenWords & { start(): void }) | undefined
  readonly clock?: Clock
  readonly t: NativeText
}

/** Shows who may use this computer and who does, with what stops them beside it. */
export function createLendingIndicator(needs: Needs) {
  const { show, note, t, clock = realClock } = needs
  const device = () => deviceName(t)
  let shown: LendingSummary | undefined
  let drawn = ''

  const notes = createProblemNotes({
    clock,
    tell: ({ name, why }) =>
      note({
        title: t('native.lendTray.problemNoticeTitle', { cloud: foreignText(name), device: device() }),
        body: why,
      }),
  })

  function draw() {
    if (!shown) {
      needs.tell(undefined)
      return show(undefined)
    }
    const words = lendingWords(shown, { device: device(), screen: needs.screen, t })
    needs.tell(shown.lending.length > shown.waiting.length ? (words.line ?? words.title) : undefined)
    show({ tooltip: tooltipOf(words), title: words.title, items: itemsOf(shown, words) })
  }

  function itemsOf(summary: LendingSummary, words: LendingWords): MenuItem[] {
    const { paused, pauseError, typing, terminal, terminalSwitch } = summary
    const named = { device: device() }
    const fix = words.screen && needs.screen?.fix(summary.screen)
    const lines = [words.line, words.waiting, ...words.problems, words.screen]
    const plain = (label: string): MenuItem => ({ label, enabled: false })
    return [
      ...words.acting.map(({ label, color }) => {
        const icon = color && needs.dot(color)
        return { label, click: needs.seeActivity, ...(icon && { icon }) }
      }),
      ...lines.flatMap((line) => (line ? plain(line) : [])),
      ...(fix ? [{ label: fix, click: () => needs.screen?.start() }] : []),
      ...(typing && !paused && !pauseError ? [plain(t('native.lendTray.typing', named))] : []),
      { kind: 'separator' },
      ...(pauseError ? [{ label: t('native.lendTray.retryPause'), click: needs.pause }] : []),
      paused
        ? { label: t('native.lendTray.resume'), click: needs.resume }
        : { label: t('native.lendTray.pause'), click: needs.pause },
      ...(terminalSwitch && !paused
        ? [
            {
              kind: 'checkbox' as const,
              label: t('native.lendTray.terminal', named),
              checked: terminal,
              click() {
                // The panel has ticked it already, and the person may still say no.
                draw()
                needs.lendTerminal(!terminal)
              },
            },
          ]
        : []),
      { label: t('native.lendTray.activity'), click: needs.seeActivity },
    ]
  }

  return {
    /** Summaries come often. Most change nothing that is shown. */
    update(summary: LendingSummary) {
      const { busy: _, serverCommands: __, ...seen } = summary
      const now = JSON.stringify(seen)
      if (now === drawn) return
      drawn = now
      notes.follow(summary.problems ?? [])
      const isAnything = summary.clouds.length > 0 || (summary.problems ?? []).length > 0
      if (!isAnything && !shown) return
      shown = isAnything ? summary : undefined
      draw()
    },
    /** The language changed. */
    relabel() {
      if (shown) draw()
    },
    close() {
      notes.follow([])
      shown = undefined
      show(undefined)
    },
  }
}

function tooltipOf({ acting, line, waiting, screen, problems }: LendingWords): string {
  const parts = [...acting.map(({ label }) => label), line, waiting, screen, ...problems].filter(Boolean)
  return `Marlzelk: ${parts.join('. ').replaceAll('.. ', '. ')}`
}
