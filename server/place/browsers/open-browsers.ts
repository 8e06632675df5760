import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PaneToServer } from '../../../desktop/viewers/browser-panes/browser-pane-wire.ts'
import { GESTURE_MS } from '../../../desktop/viewers/browser-panes/tabs.ts'
import { type Clock, wait } from '../../clock.ts'
import type { Control } from '../../control.ts'
import { createDesktopLine, type Told } from './desktop-line.ts'
import { openGate } from './gate.ts'
import { openPersonsBrowser } from './persons-browser.ts'

/** How long a page may load before its bot looks at what is there. */
const LOADS_MS = 10_000
const PERSONS = ['hold', 'input', 'let-go']
const THIS_COMPUTER = /^(localhost|.*\.localhost|127\..*|0\.0\.0\.0|(::|0:0:0:0:0:0:0:)(1|0|ffff:7f.*))$/

interface Tab {
  readonly id: string
  url: string
  title: string
  dialog?: { readonly type: string; readonly message: string } | undefined
  /** A window that the person opened from the browser, and has beside it. */
  readonly persons?: boolean
}
interface Browser {
  readonly partition: string
  readonly tabs: Map<string, Tab>
  active?: string | undefined
  /** The person has taken it from the bot. */
  held?: boolean
  /** When the person last clicked or typed there. Nothing once the bot has done so since. */
  personAt?: number | undefined
  /** Whether the window that a page there wanted last is the person's. */
  opensTheirs?: boolean
}

const idOf = (bot: string) => `bot:${bot}`

export interface BrowsersNeeds {
  readonly dataDir: string
  readonly ownPort: () => number
  readonly send: (message: object) => void
  /** Told of the bot whose browser looks different now. */
  readonly changed: (bot: string) => void
  /** Gets what the person does there, and nothing of what pages say: that has sign-ins in it. */
  readonly record: Control['record']
  readonly clock: Clock
}

/** The browsers of this computer's bots, which the desktop shows beside the chat. */
export function openBrowsers({ dataDir, ownPort, send, changed, record, clock }: BrowsersNeeds) {
  const browsers = new Map<string, Browser>()
  const gates = new Map<string, ReturnType<typeof openGate>>()
  const hearers = new Set<(message: PaneToServer) => void>()
  const persons = openPersonsBrowser(dataDir)
  const line = createDesktopLine({
    send,
    hear(message) {
      take(message)
      for (const hear of hearers) hear(message)
    },
  })
  const isOwn = (host: string, port: number) => port === ownPort() && THIS_COMPUTER.test(host.toLowerCase())

  const all = {
    take: line.take,
    tab(bot: string): Tab | undefined {
      const browser = browsers.get(idOf(bot))
      return browser?.tabs.get(browser.active ?? '')
    },
    /** The one that asks something and stands still until it is answered. */
    asking(bot: string): Tab | undefined {
      const tabs = [...(browsers.get(idOf(bot))?.tabs.values() ?? [])]
      return tabs.find((tab) => tab.dialog && (tab.persons || tab === all.tab(bot)))
    },
    isHeld: (bot: string) => browsers.get(idOf(bot))?.held === true,
    /** Shows an address in the bot's browser, and settles once it is there or the page asks something. */
    async browse(bot: string, url: string) {
      const id = idOf(bot)
      const browser = browsers.get(id) ?? (await open(id))
      if (all.tab(bot)) await all.command(bot, 'Page.navigate', { url })
      else {
        const made = (await line.ask({ op: 'create', browser: id, url })) as Told<'created'>
        browser.tabs.set(made.tab, { id: made.tab, url, title: '' })
        browser.active = made.tab
        changed(bot)
      }
      const shows = heard(
        (message): message is Told<'event'> =>
          message.op === 'event' &&
          message.browser === id &&
          /^Page\.(loadEventFired|javascriptDialogOpening)$/.test(message.method),
      )
      await Promise.race([shows, wait(clock, LOADS_MS)])
    },
    answer: (bot: string, answer: { readonly accept: boolean; readonly promptText?: string | undefined }) =>
      all.command(bot, 'Page.handleJavaScriptDialog', answer, all.asking(bot)),
    /** One command of the engine's debugging protocol, for the tab that the browser shows or another one. */
    async command(
      bot: string,
      method: string,
      params: Readonly<Record<string, unknown>> = {},
      tab: Tab | undefined = all.tab(bot),
    ) {
      const browser = browsers.get(idOf(bot))
      if (!browser || !tab) throw new Error('No browser is open.')
      if (method.startsWith('Input.')) browser.personAt = undefined
      const answer = await line.ask({ op: 'cdp', browser: idOf(bot), tab: tab.id, method, params })
      return (answer as Told<'answer'>).result ?? {}
    },
  }
  return all

  async function open(id: string): Promise<Browser> {
    const name = createHash('sha256').update(id).digest('hex').slice(0, 24)
    const downloads = join(dataDir, 'browsers', name, 'downloads')
    mkdirSync(downloads, { recursive: true, mode: 0o700 })
    const gate = gates.get(id) ?? openGate({ isOwn })
    gates.set(id, gate)
    const partition = `persist:kiv-pane-${name}`
    const opened = heard(
      (message): message is Told<'opened' | 'failed'> =>
        (message.op === 'opened' || message.op === 'failed') && message.browser === id,
    )
    line.post({ op: 'open', browser: id, partition, egress: (await gate).port, downloads, identity: 'native' })
    const answer = await opened
    if (answer.op === 'failed') throw new Error(answer.error)
    const browser: Browser = { partition, tabs: new Map() }
    browsers.set(id, browser)
    return browser
  }

  function heard<Message extends PaneToServer>(is: (message: PaneToServer) => message is Message): Promise<Message> {
    return new Promise((done) => {
      const hear = (message: PaneToServer) => {
        if (!is(message)) return
        hearers.delete(hear)
        done(message)
      }
      hearers.add(hear)
    })
  }

  function take(message: PaneToServer) {
    if (PERSONS.includes(message.op)) record('message', { message })
    if (message.op === 'let-go') return letGo()
    if (message.op === 'which')
      return line.post({ op: 'resolved', req: message.req, browser: browserOf(message.botId) ?? null })
    if (message.op === 'hold') return hold(message)
    if (message.op === 'cookie-sources')
      return line.post({ op: 'cookie-sources-result', req: message.req, sources: persons.sources() })
    if (message.op === 'cookie-offer') {
      const offered = browserOf(message.botId) !== undefined && persons.knows(message.site)
      return line.post({ op: 'cookie-offer-result', req: message.req, offered, ...(!offered && { reason: 'none' }) })
    }
    if (message.op === 'cookie-import') return bringSignIn(message)
    const browser = browsers.get(message.browser ?? '')
    if (browser) follow(browser, message)
  }

  function browserOf(bot: string) {
    return browsers.has(idOf(bot)) ? idOf(bot) : undefined
  }

  /** What a tab shows, and which there are. */
  function follow(browser: Browser, message: PaneToServer) {
    const { browser: id = '', tab: tabId = '' } = message
    const tab = browser.tabs.get(tabId)
    if (message.op === 'input') browser.personAt = clock.now()
    if (message.op === 'closed') browsers.delete(id)
    else if (message.op === 'tab-gone') {
      browser.tabs.delete(tabId)
      if (browser.active === tabId) browser.active = [...browser.tabs.values()].findLast(({ persons }) => !persons)?.id
      if (!browser.active) browser.held = false
    } else if (message.op === 'tab') {
      const persons = tab?.persons ?? (message.opener !== undefined && browser.opensTheirs === true)
      browser.tabs.set(tabId, { ...tab, id: tabId, url: message.url, title: message.title, persons })
      if (!tab && message.opener && !persons) browser.active = tabId
    } else if (message.op === 'event' && message.method === 'Page.windowOpen') {
      // As the desktop does it: what opens later than that is one more tab, and takes the place of the one before.
      browser.opensTheirs = message.params.userGesture === true && clock.now() - (browser.personAt ?? 0) < GESTURE_MS
    } else if (tab && message.op === 'event' && message.method === 'Page.javascriptDialogOpening') {
      tab.dialog = { type: String(message.params.type), message: String(message.params.message) }
    } else if (tab && message.op === 'event' && message.method === 'Page.javascriptDialogClosed') {
      tab.dialog = undefined
    } else return
    changed(id.slice('bot:'.length))
  }

  function hold({ req, botId, browser: id, tab, held }: Told<'hold'>) {
    const browser = browsers.get(id)
    const isIts = id === idOf(botId) && browser?.tabs.has(tab) === true
    if (browser && isIts) {
      browser.held = held
      // It is the one that they see.
      browser.active = tab
    }
    line.post({ op: 'hold-result', req, held: isIts && held })
    changed(botId)
  }

  function letGo() {
    for (const browser of browsers.values()) browser.held = false
  }

  async function bringSignIn({ req, botId, site, profile }: Told<'cookie-import'>) {
    const tell = (result: { ok: boolean; [fact: string]: unknown }) =>
      line.post({ op: 'cookie-import-result', req, result })
    const browser = browsers.get(idOf(botId))
    const cookies = persons.cookies(site, profile)
    if (!browser || !cookies.length) return tell({ ok: false, reason: 'none' })
    const answer = await line.ask({ op: 'set-cookies', partition: browser.partition, cookies })
    const { written, refused } = answer as Told<'cookies-set'>
    const skipped = refused ? { refused } : {}
    tell({ ok: true, site: new URL(site).hostname, imported: written, sessionOnly: written, skipped })
    await all.command(botId, 'Page.reload').catch(() => {})
  }
}
export type OpenBrowsers = ReturnType<typeof openBrowsers>
