import type { Child } from '../../../platform/children.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Shell } from '../../../platform/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf, succeeds } from '../../ground/steps.ts'
import { type PaneToMain, type PaneToServer, paneMessageToMain } from './browser-pane-wire.ts'
import { allTabs, type Browser, type Browsers } from './browsers.ts'
import { createCommands } from './commands.ts'
import { isPaneMessage } from './pane-message.ts'
import { createPanel } from './panel.ts'
import { createPartitions } from './partitions.ts'
import { createPopups } from './popups.ts'
import { createServerLine } from './server-line.ts'
import { createSignInImport, writeCookies } from './sign-in-import.ts'
import { createTabs } from './tabs.ts'

type About<Op extends PaneToMain['op']> = Extract<PaneToMain, { op: Op }>
/** Reaches the server that asked, and no later one: each counts its requests from 1. */
type Reply = (message: PaneToServer) => void

/** The bots' browsers. The server has them made and drives them; here they live, and show in the app's window. */
export function createBrowserPanes({
  shell: { windows, profiles },
  owner,
  keepsRunning,
  quitting,
  platform = process.platform,
  clock = realClock,
  log,
}: {
  shell: Pick<Shell, 'windows' | 'profiles'>
  /** The app's window, while it is open. */
  owner: () => AppWindow | undefined
  /** Whether the app goes on without a window. */
  keepsRunning: () => boolean
  quitting: () => boolean
  platform?: NodeJS.Platform
  clock?: Clock
  log: Log
}) {
  const browsers: Browsers = new Map()
  /** By browser, the wish for it that counts. */
  const wishes = new Map<string, object>()
  const canHost = () => owner() !== undefined || (keepsRunning() && !quitting())
  const tabOf = (page: Page | undefined) => allTabs(browsers).find((tab) => tab.page === page)
  const line = createServerLine({ clock, log })
  const panel = createPanel({ browsers, owner, line, platform, log })
  const partitions = createPartitions({ profiles, tabOf, line, clock })
  const tabs = createTabs({ windows, browsers, owner, canHost, line, panel, clock, made: (tab) => watchPopups(tab) })
  const watchPopups = createPopups({ tabs, clock })
  const command = createCommands({ owner, clock })
  const signIns = createSignInImport(line)

  async function open(wish: About<'open'>, reply: Reply) {
    const { browser: id, partition, egress, downloads } = wish
    if (!canHost()) return reply({ op: 'failed', browser: id, error: 'The app window is closed.', reason: 'no-window' })
    close(id)
    wishes.set(id, wish)
    try {
      const profile = await partitions.get(partition, egress)
      // Another server, or a later wish for the same browser, can have come meanwhile.
      if (wishes.get(id) !== wish) return
      browsers.set(id, { id, partition, downloads, tabs: new Map(), items: new Map() })
      const userAgent = profile.userAgent()
      reply({ op: 'opened', browser: id, version: /Chrome\/([\d.]+)/.exec(userAgent)?.[1], userAgent })
      void panel.ask()
      panel.layout()
    } catch (error) {
      reply({ op: 'failed', browser: id, error: reasonOf(error) })
    }
  }

  function close(id: string | undefined, { told = false } = {}) {
    const browser = browsers.get(id)
    if (!browser) return
    for (const tab of browser.tabs.values()) tabs.remove(tab)
    for (const download of browser.items.values()) download.cancel()
    browsers.delete(id)
    if (told) line.post({ op: 'closed', browser: browser.id, reason: 'closed by the app' })
  }

  async function create(
    { browser: id, req, url, background }: About<'create'>,
    browser: Browser | undefined,
    reply: Reply,
  ) {
    const fail = (error: unknown) => reply({ op: 'answer', browser: id, req, error: { message: reasonOf(error) } })
    const refusal = tabs.refusal(browser)
    if (!browser || refusal) return fail(refusal)
    const tab = tabs.make(browser, { background: background === true })
    try {
      await succeeds(tab.page.load('about:blank'))
      await tabs.prepare(tab)
    } catch (error) {
      tabs.remove(tab)
      return fail(error)
    }
    // By the debugger, which leads a page to none of the engine's own.
    if (url !== 'about:blank') void succeeds(tab.page.debug.command('Page.navigate', { url }))
    reply({ op: 'created', browser: browser.id, req, tab: tab.id, target: tab.target ?? '', url, title: '' })
  }

  async function relay(message: About<'cdp'>, browser: Browser | undefined, reply: Reply) {
    const about = { op: 'answer', browser: message.browser, req: message.req } as const
    const tab = browser?.tabs.get(message.tab)
    if (!tab) return reply({ ...about, error: { message: 'Target closed' } })
    try {
      reply({ ...about, result: { ...(await command(tab, message)) } })
    } catch (error) {
      const { code } = error as { code?: unknown }
      reply({ ...about, error: { message: reasonOf(error), ...(typeof code === 'number' && { code }) } })
    }
  }

  async function erase(partition: string) {
    try {
      await (await partitions.get(partition)).clear({ origin: '*' })
    } catch (error) {
      log(`browser pane: could not erase a profile: ${reasonOf(error)}`)
    }
  }

  function handle(message: PaneToMain, reply: Reply): unknown {
    const browser = browsers.get(message.browser ?? undefined)
    switch (message.op) {
      case 'hello':
        return reply({ op: 'hello' })
      case 'open':
        return open(message, reply)
      case 'create':
        return create(message, browser, reply)
      case 'cdp':
        return relay(message, browser, reply)
      case 'front':
        if (browser?.tabs.has(message.tab)) browser.active = message.tab
        return panel.layout()
      case 'close-tab': {
        const tab = browser?.tabs.get(message.tab)
        return tab && tabs.remove(tab)
      }
      case 'close':
        return close(browser?.id, { told: true })
      case 'cancel-download':
        return browser?.items.get(message.guid)?.cancel()
      case 'erase':
        return erase(message.partition)
      case 'set-cookies':
        return partitions
          .get(message.partition)
          .then(({ cookies }) => writeCookies(cookies, message.cookies))
          .then((counts) => reply({ op: 'cookies-set', req: message.req, ...counts }))
      default:
        return line.answered(message)
    }
  }

  const panes = {
    /** Takes a new server. The browsers of the earlier one are nobody's. */
    attach(child: Child) {
      for (const id of browsers.keys()) close(id)
      wishes.clear()
      line.giveUp('resolved')
      panel.empty()
      line.take(child)
    },
    /** True for what is about bots' browsers, whatever comes of it. */
    receive(child: Child, raw: unknown): boolean {
      if (!isPaneMessage(raw)) return false
      if (child !== line.server()) return true
      const message = paneMessageToMain(raw)
      const reply: Reply = (answer) => void (child === line.server() && line.post(answer))
      if (message) void handle(message, reply)
      else log('browser pane: refused a malformed message from the server')
      return true
    },
    show: panel.show,
    hold: panel.hold,
    signIns,
    closeAll() {
      for (const id of browsers.keys()) close(id, { told: true })
    },
    /** The app's page has left or crashed: its panel isn't there any more. */
    pageLeft: panel.empty,
    windowClosed() {
      panel.empty()
      // Nobody is left there who could hand a page back.
      line.post({ op: 'let-go' })
      if (!canHost()) panes.closeAll()
    },
  }
  return panes
}
export type BrowserPanes = ReturnType<typeof createBrowserPanes>
