import * as v from 'valibot'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { runSteps } from '../../ground/steps.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'
import { type DesktopPrefs, languageForm } from './desktop-prefs.ts'
import { kindOrNone, onlyPages, type PageKindOf } from './page-kinds.ts'

const WHATS_NEW = 'whats-new-2026-11'
const pickedLanguage = v.pipe(languageForm, v.nonEmpty())
const hints = v.object({ onboarding: v.object({ hintsSeen: v.array(v.unknown()) }) })

interface Needs {
  readonly hub: Hub
  readonly preferences: DesktopPrefs
  readonly pageKind: PageKindOf
  /** Whether this desktop offers Clouds; may take a while to know. */
  readonly cloudOffered: () => Promise<boolean>
  /** This computer's own `config.json`, whatever place the window shows. Fails when it can't be read. */
  readonly localConfig: () => unknown
  /** The person's full name on this computer. */
  readonly systemName: () => Promise<string | null>
  readonly usageData: {
    /** This run sends none, whatever the person chose. */
    silenced(): boolean
    /** The person has chosen: what waited for the answer goes, or is dropped. */
    chosen(): void
  }
  readonly language: {
    readonly words: Pick<NativeWords, 'set' | 'follow'>
    /** Draws the desktop's words again. */
    relabel(): void
    readonly mainWindow: () => AppWindow | undefined
    readonly appWindows: () => readonly AppWindow[]
    readonly tellRail: (channel: string, value: string) => void
  }
  readonly frame: {
    /** The choice that the main window was made with; none before there is one. */
    made(): boolean | undefined
    /** A change waits for the next start. */
    readonly restarts: boolean
    changed(): void
  }
  readonly log: (line: string) => void
}

/** What the main window's pages may read and change of the choices that belong to this computer. */
export function installPreferenceChannels(needs: Needs) {
  const { hub, preferences, pageKind, usageData, language, frame, log } = needs
  const kindOf = (from: Sender) => kindOrNone(pageKind, from)
  const anyPage = onlyPages(pageKind, 'local', 'cloud', 'server')
  const localPage = onlyPages(pageKind, 'local')

  const frameState = () => {
    const on = preferences.windowFrame()
    const made = frame.made()
    return { on, restart: frame.restarts && made !== undefined && made !== on }
  }

  const requests = [
    { channel: 'desktop-notices:state', pages: anyPage, run: noticesState },
    { channel: 'desktop-notices:seen', pages: anyPage, run: (_: Sender, id: unknown) => preferences.markSeen(id) },
    { channel: 'desktop-profile:system-name', pages: localPage, run: () => needs.systemName() },
    { channel: 'desktop-analytics:set', pages: localPage, run: setAnalytics },
    { channel: 'desktop-language:set', pages: anyPage, run: setLanguage },
    { channel: 'window-frame:state', pages: anyPage, run: frameState },
    { channel: 'window-frame:set', pages: anyPage, run: setFrame },
  ]
  for (const { channel, pages, run } of requests) hub.answer(channel, pages(channel, run))

  hub.answerNow('desktop-analytics:read', readAnalytics)
  hub.answerNow('desktop-analytics:id', (from) =>
    kindOf(from) === 'local' && !usageData.silenced() ? preferences.analyticsId() : null,
  )
  hub.answerNow('desktop-language:read', (from) => (kindOf(from) ? preferences.language() : null))
  hub.hear('desktop-language:shown', (from, shown) => {
    if (from.page !== language.mainWindow()?.page || !kindOf(from) || !v.is(pickedLanguage, shown)) return
    runSteps([{ name: 'language shown', run: () => language.words.follow(shown) && language.relabel() }], log)
  })

  async function noticesState() {
    const cloud = await needs.cloudOffered()
    const seen = preferences.seen()
    if (!seen.includes(WHATS_NEW) && hintsSeen().includes(WHATS_NEW)) seen.push(WHATS_NEW)
    return { seen, cloud }
  }

  /** What was closed on this computer's page before the notices moved here. */
  function hintsSeen(): readonly unknown[] {
    try {
      return v.parse(hints, needs.localConfig()).onboarding.hintsSeen
    } catch {
      return []
    }
  }

  /** Other servers' pages learn only that usage data is off, never that it is on. */
  function readAnalytics(from: Sender): boolean | null {
    const kind = kindOf(from)
    if (!kind) return null
    const on = usageData.silenced() ? false : preferences.analytics()
    return kind === 'local' || on === false ? on : null
  }

  function setAnalytics(_: Sender, on: unknown) {
    preferences.setAnalytics(on === true)
    runSteps([{ name: 'usage data chosen', run: usageData.chosen }], log)
  }

  function setLanguage({ page }: Sender, wanted: unknown): boolean {
    const before = preferences.language()
    if (preferences.setLanguage(wanted) && wanted !== before) {
      const picked = wanted as string
      runSteps(
        [
          { name: 'language to other pages', run: () => tellOthers(page, picked) },
          { name: 'language to the rail', run: () => language.tellRail('desktop-language:changed', picked) },
          { name: 'language of the desktop', run: () => language.words.set(picked) && language.relabel() },
        ],
        log,
      )
    }
    return preferences.language() === wanted
  }

  function tellOthers(asking: Sender['page'], picked: string) {
    for (const { page } of language.appWindows()) {
      if (page !== asking) page.send('desktop-language:changed', picked)
    }
  }

  function setFrame(_: Sender, on: unknown) {
    preferences.setWindowFrame(on === true)
    runSteps([{ name: 'window frame to pages', run: frame.changed }], log)
    return frameState()
  }
}
