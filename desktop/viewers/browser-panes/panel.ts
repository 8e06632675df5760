import * as v from 'valibot'
import type { Box, Size } from '../../../platform/geometry.ts'
import type { AppWindow, View } from '../../../platform/windows.ts'
import { isRecord, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { normalizeDesktopWorkspaceBounds } from '../bounds.ts'
import type { Browsers, Tab } from './browsers.ts'
import type { ServerLine } from './server-line.ts'

const RESOLVE_MS = 5_000
const HOLD_MS = 10_000
const HIDDEN_SIZE = { width: 1280, height: 800 }

const id = v.pipe(v.string(), v.regex(/^[\w.-]{1,128}$/))
/** Whose browser a page speaks of. */
export const whoseForm = v.object({ botId: id, threadId: v.fallback(v.nullish(id, null), null) })
const showForm = v.object({
  ...whoseForm.entries,
  profile: lenient(v.pipe(v.string(), v.regex(/^[\w.:-]{1,128}$/))),
})
const holdForm = v.object({ ...whoseForm.entries, held: v.boolean() })

type Whose = v.InferOutput<typeof showForm>
interface Shown {
  readonly whose?: Whose
  /** Whether it can be seen now. */
  readonly wanted: boolean
  readonly bounds?: Box | undefined
  /** As the server named it last. */
  readonly browser?: string | undefined
}

/** The engine would have its own box over a page that asks something. The panel asks in its place, also for its window. */
const asks = ({ browser, gate, popup }: Tab) =>
  gate.open() || (popup !== undefined && browser.tabs.has(popup.id) && popup.gate.open())

const isSame = (one: Whose | undefined, other: Whose | undefined) =>
  one?.botId === other?.botId && one?.threadId === other?.threadId && one?.profile === other?.profile

/** The place beside the chat where a bot's browser shows. The page says where it is, and the server whose browser it has. */
export function createPanel({
  browsers,
  owner,
  line,
  platform,
  log,
}: {
  browsers: Browsers
  owner: () => AppWindow | undefined
  line: ServerLine
  platform: NodeJS.Platform
  log: Log
}) {
  let panel: Shown = { wanted: false }
  let lastAsk = 0
  let onScreen: { readonly tab: Tab; readonly view: View; readonly window: AppWindow } | undefined

  /** The tab that the panel has, whether or not it can be seen. */
  function activeTab(): Tab | undefined {
    const browser = panel.browser === undefined ? undefined : browsers.get(panel.browser)
    return browser?.tabs.get(browser.active ?? '')
  }

  const shown = {
    /** The size of pages that nobody sees. */
    size: (): Size => panel.bounds ?? HIDDEN_SIZE,

    /** Only the tab that is to be seen stands in the window. */
    layout() {
      const window = owner()
      const active = panel.wanted && window ? activeTab() : undefined
      const tab = active && asks(active) ? undefined : active
      const { bounds } = panel
      const wasTypedIn = onScreen && (onScreen.tab !== tab || onScreen.window !== window) && takeOff()
      if (!tab?.view || !window || !bounds) return
      try {
        tab.view.place(bounds)
        if (!onScreen) window.attach(tab.view)
        onScreen = { tab, view: tab.view, window }
        // The person goes on in the tab that takes the place of theirs.
        if (wasTypedIn) tab.page.focus()
      } catch (error) {
        log(`browser pane: could not place ${tab.id}: ${reasonOf(error)}`)
      }
    },

    /** Tells also whether the keyboard is there. */
    async show(input: unknown): Promise<{ shown: boolean; focused?: true }> {
      const whose = v.safeParse(showForm, input)
      if (!whose.success || !isRecord(input)) throw new Error('Browser pane input is invalid')
      const window = owner()
      const wanted = input.visible === true && window !== undefined
      const bounds = wanted ? normalizeDesktopWorkspaceBounds(input.bounds, window.box()) : panel.bounds
      const browser = isSame(panel.whose, whose.output) ? panel.browser : undefined
      panel = { whose: whose.output, wanted, bounds, browser }
      shown.layout()
      if (panel.browser === undefined) await shown.ask()
      const isTypedIn = onScreen?.tab.page.alive() && onScreen.tab.page.focused()
      return { shown: panel.wanted && activeTab() !== undefined, ...(isTypedIn && { focused: true }) }
    },

    /** Which browser it has can change with each that opens. */
    async ask() {
      const { whose } = panel
      if (!whose) return
      lastAsk += 1
      const ask = lastAsk
      const { botId, threadId } = whose
      const answer = await line.ask({ op: 'which', botId, threadId }, 'resolved', RESOLVE_MS)
      if (ask !== lastAsk || !isSame(panel.whose, whose)) return
      panel = { ...panel, browser: answer?.browser ?? undefined }
      shown.layout()
    },

    /** The person takes the tab from the bot, or hands it back. */
    async hold(input: unknown): Promise<{ held: boolean }> {
      const read = v.safeParse(holdForm, input)
      if (!read.success) throw new Error('Browser pane input is invalid')
      const { botId, threadId } = read.output
      const tab = isSame(panel.whose, { ...read.output, profile: panel.whose?.profile }) ? activeTab() : undefined
      if (!tab) return { held: false }
      const of = { botId, threadId, browser: tab.browser.id, tab: tab.id, held: read.output.held }
      const answer = await line.ask({ op: 'hold', ...of }, 'hold-result', HOLD_MS)
      return { held: answer?.held === true }
    },

    /** The page that has it is gone, or another server has none of these browsers. */
    empty() {
      panel = { wanted: false }
      shown.layout()
    },
  }
  return shown

  /** Answers whether the tab had the keyboard. */
  function takeOff(): boolean {
    const { tab, view, window } = onScreen as NonNullable<typeof onScreen>
    onScreen = undefined
    if (!window.alive() || !tab.page.alive()) return false
    const isTypedIn = window.state().focused && tab.page.focused()
    // There, the keys would go nowhere. Asked of a window that doesn't have the keyboard, it would come forward.
    if (platform === 'darwin' && isTypedIn) window.page.focus()
    window.detach(view)
    view.place({ x: 0, y: 0, ...shown.size() })
    return isTypedIn
  }
}
export type Panel = ReturnType<typeof createPanel>
