import * as v from 'valibot'
import type { Page } from '../../../platform/pages.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import type { Clock } from '../../ground/clock.ts'
import { createDialogGate } from './browser-pane-under-dialog.ts'
import { PANE_TABS_PER_BROWSER } from './browser-pane-wire.ts'
import type { Browser, Browsers, Tab } from './browsers.ts'
import type { Panel } from './panel.ts'
import type { ServerLine } from './server-line.ts'

/** How recent the person's own click must be for what their page does with it; and how long after a bot's it isn't theirs. */
export const GESTURE_MS = 1_000
const PING_MS = 250
const POPUP_SIZE = { width: 520, height: 680 }
const PERSON_INPUT = ['mouseDown', 'keyDown', 'wheel']

const frameTree = v.object({ frameTree: v.object({ frame: v.object({ id: v.string() }) }) })
const windowOpen = v.object({ url: v.string(), userGesture: v.boolean() })

interface NewTab {
  readonly background?: boolean
  /** A page that another tab's page opened, to be shown as it is. */
  readonly adopt?: Page
  readonly opener?: Tab
  /** In a window of its own. */
  readonly apart?: boolean
}

/** Makes the tabs of all browsers, tells the server what happens in them, and ends them. */
export function createTabs({
  windows,
  browsers,
  owner,
  canHost,
  line,
  panel,
  made,
  clock,
}: {
  windows: Windows
  browsers: Browsers
  /** The app's window, while it is open. */
  owner: () => AppWindow | undefined
  /** Whether pages may go on now, in a window or without one. */
  canHost: () => boolean
  line: ServerLine
  panel: Pick<Panel, 'layout' | 'size'>
  /** Told of each, before its page shows anything. */
  made: (tab: Tab) => void
  clock: Clock
}) {
  let lastTab = 0

  const tabs = {
    /** Why a browser can't have another tab now. */
    refusal(browser: Browser | undefined): string | undefined {
      if (!browser || browsers.get(browser.id) !== browser) return 'Target closed'
      if (!canHost()) return 'No app window can hold a browser pane now.'
      return browser.tabs.size >= PANE_TABS_PER_BROWSER
        ? `This browser already has ${PANE_TABS_PER_BROWSER} tabs open. Close one before opening another.`
        : undefined
    },

    /** There at once; what it shows comes later. */
    make(browser: Browser, { background = false, adopt, opener, apart = false }: NewTab = {}): Tab {
      const refusal = tabs.refusal(browser)
      if (refusal) throw new Error(refusal)
      const options = { partition: browser.partition, driven: true, ...(adopt && { adopt }) }
      const parent = owner()
      const window = apart
        ? windows.make({ ...options, title: '', box: POPUP_SIZE, ...(parent && { parent }) })
        : undefined
      const view = window ? undefined : windows.view(options)
      const { page } = (window ?? view) as { page: Page }
      lastTab += 1
      const tab: Tab = {
        id: `p${lastTab}`,
        browser,
        page,
        ...(window && { window }),
        ...(view && { view }),
        ...(opener && { opener: opener.id }),
        gate: createDialogGate({
          apply: (method, params) => page.debug.command(method, params),
          changed: panel.layout,
          clock,
        }),
        inFlight: 0,
        botInputAt: Number.NEGATIVE_INFINITY,
        personAt: Number.NEGATIVE_INFINITY,
      }
      browser.tabs.set(tab.id, tab)
      follow(tab)
      if (window) showWhose(tab, window)
      else if (!background) browser.active = tab.id
      made(tab)
      // Until it has a size, it draws a single point.
      view?.place({ x: 0, y: 0, ...panel.size() })
      panel.layout()
      return tab
    },

    /** From here on the server can drive it. */
    async prepare(tab: Tab) {
      const { debug } = tab.page
      await debug.attach()
      // Without it, nobody would hear of a page's dialogs, and of the windows that it wants.
      await debug.command('Page.enable')
      tab.target = v.parse(frameTree, await debug.command('Page.getFrameTree')).frameTree.frame.id
    },

    /** Tells what it shows now. */
    tell({ id, browser, page, target, opener }: Tab) {
      if (!target || !page.alive()) return
      const shows = { url: page.url() || 'about:blank', title: page.title() }
      line.post({ op: 'tab', browser: browser.id, tab: id, target, ...shows, ...(opener && { opener }) })
    },

    remove({ id, browser, page, window }: Tab, how: { readonly crashed?: true } = {}) {
      if (!browser.tabs.delete(id)) return
      if (browser.active === id) browser.active = [...browser.tabs.values()].findLast(({ view }) => view)?.id
      // Its place is somebody else's before it goes: the person may have the keyboard there.
      panel.layout()
      if (window?.alive()) window.destroy()
      if (page.alive()) page.close()
      line.post({ op: 'tab-gone', browser: browser.id, tab: id, ...how })
    },
  }
  return tabs

  function follow(tab: Tab) {
    const { id, browser, page, gate } = tab
    page.debug.on('message', ({ method, params, session }) => {
      if (!session) heed(tab, method, params)
      const of = { browser: browser.id, tab: id, ...(session && { session }) }
      line.post({ op: 'event', ...of, method, params: { ...params } })
    })
    page.on('started', ({ frame, inPlace }) => {
      // A page that leaves has no dialog open, also where nobody said that it closed.
      if (frame.main && !inPlace && gate.open()) gate.closed()
    })
    for (const event of ['navigated', 'navigated-in-page', 'title'] as const) page.on(event, () => tabs.tell(tab))
    page.on('gone', () => tabs.remove(tab, { crashed: true }))
    page.on('destroyed', () => tabs.remove(tab))
    page.debug.on('detached', () => tabs.remove(tab))
    page.on('input', ({ type }) => {
      if (PERSON_INPUT.includes(type)) ping(tab)
    })
  }

  function heed(tab: Tab, method: string, params: object) {
    if (method === 'Page.javascriptDialogOpening') tab.gate.opened(Object(params).type)
    if (method === 'Page.javascriptDialogClosed') tab.gate.closed()
    if (method === 'Page.windowOpen' && v.is(windowOpen, params))
      tab.wanted = { url: params.url, gesture: params.userGesture, at: clock.now() }
  }

  function ping(tab: Tab) {
    const { id, browser } = tab
    const at = clock.now()
    tab.personAt = at
    if (browser.told?.tab === id && at - browser.told.at < PING_MS) return
    browser.told = { tab: id, at }
    line.post({ op: 'input', browser: browser.id, tab: id })
  }

  /** A page can call itself anything. Where it comes from is what the person must know before they sign in there. */
  function showWhose(tab: Tab, window: AppWindow) {
    const { page } = tab
    window.on('page-title', ({ refuse }) => refuse())
    page.on('navigated', ({ url }) => window.setTitle(URL.parse(url)?.origin ?? ''))
    window.on('closed', () => tabs.remove(tab))
  }
}
export type Tabs = ReturnType<typeof createTabs>
