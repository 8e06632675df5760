import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { type DrivenBrowser, PORT_FILE, readPortFile } from '../jobs/mcp/own-ports.ts'
import { type BrowserAlone, startAlone } from './browser-alone.ts'
import type { SiteEgress } from './egress.ts'
import { guardBrowser } from './guard-browser.ts'
import type { StreamAnswer } from './link-mux.ts'

const LAUNCH_MS = 30_000
const LOOK_EVERY_MS = 100
const IDLE_MS = 600_000
const CLOSE_MS = 2_000
const MOST = 4
/** It becomes the name of a folder, on every system. */
const PROFILE = /^[a-z\d][\w.-]{0,99}$/i

/** No name begins like this: nobody gets an account's folder by asking for a browser that is called so. */
const folderOf = (account: string) => `.${hash('sha256', account).slice(0, 32)}`

/** One that runs, or is on its way. */
interface Browser {
  /** Its folder, below that for all. */
  readonly profile: string
  /** The check of the link that drove it last. */
  egress: SiteEgress
  readonly streams: Set<Duplex>
  /** Ends it when nobody has used it for long. */
  callOffIdle(): void
  program?: BrowserAlone
  readonly started: Promise<DrivenBrowser>
}

/**
 * Browsers of bots that live elsewhere. They run here without a window, each with sign-ins of its own, and are driven by
 * whoever comes over the link. Their pages reach what the link's check lets them.
 */
export function createBotBrowsers({
  program,
  root,
  clock = realClock,
  most = MOST,
  log,
}: {
  readonly program: string
  /** Has a folder for each. */
  readonly root: string
  readonly clock?: Clock
  readonly most?: number
  log(line: string): void
}) {
  const browsers = new Map<string, Browser>()
  /** Those that save their last sign-ins. Until then no other can have the same folder. */
  const ending = new Map<string, Promise<unknown>>()
  let isClosed = false

  const isCurrent = (browser: Browser) => browsers.get(browser.profile) === browser

  function begin(profile: string, egress: SiteEgress): Browser {
    const browser: Browser = {
      ...{ profile, egress, streams: new Set() },
      callOffIdle() {},
      started: Promise.resolve().then(() => start(browser)),
    }
    browsers.set(profile, browser)
    browser.started.catch(() => stop(browser))
    rest(browser)
    return browser
  }

  async function start(browser: Browser): Promise<DrivenBrowser> {
    const { profile } = browser
    const folder = join(root, profile)
    await ending.get(profile)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await rm(join(folder, PORT_FILE), { force: true })
    if (!isCurrent(browser)) throw new Error('it is no longer wanted')
    const run = startAlone(program, folder, { open: (site) => browser.egress.open(site) })
    browser.program = run
    let hasEnded = false
    const ended = () => {
      hasEnded = true
      stop(browser)
    }
    run.process.on('exit', ended)
    run.process.on('error', ({ message }) => {
      log(`bots' browser ${profile} could not start: ${message}`)
      ended()
    })
    const until = clock.now() + LAUNCH_MS
    while (!hasEnded && isCurrent(browser) && clock.now() < until) {
      const driven = readPortFile(await readFile(join(folder, PORT_FILE), 'utf8').catch(() => ''))
      if (driven) return driven
      await wait(clock, LOOK_EVERY_MS)
    }
    throw new Error('it never listened')
  }

  /** Its time runs whenever nobody drives it. */
  function rest(browser: Browser) {
    browser.callOffIdle()
    browser.callOffIdle = clock.after(IDLE_MS, () => stop(browser))
  }

  /** Its pages reach nothing from now on. */
  function stop(browser: Browser) {
    if (!isCurrent(browser)) return
    const { profile, program: run, streams } = browser
    browsers.delete(profile)
    browser.callOffIdle()
    run?.close()
    for (const stream of streams) stream.destroy()
    const ended = end(browser)
      .catch(({ message }) => log(`bots' browser ${profile} doesn't end: ${message}`))
      .then(() => {
        if (ending.get(profile) === ended) ending.delete(profile)
      })
    ending.set(profile, ended)
  }

  async function end({ program: run }: Browser) {
    const child = run?.process
    if (!child?.pid || child.exitCode !== null || child.signalCode !== null) return
    const exit = once(child, 'exit')
    await Promise.race([exit, wait(clock, CLOSE_MS)])
    if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
    await exit
  }

  /** Makes room for one more. Answers whether there is any. */
  function makeRoom(): boolean {
    if (browsers.size < most) return true
    const unused = browsers.values().find(({ streams }) => streams.size === 0)
    if (unused) stop(unused)
    return unused !== undefined
  }

  function stopAll() {
    for (const browser of browsers.values()) stop(browser)
  }

  return {
    /**
     * A stream that drives the browser of this name, which starts when it is first needed. Bots of several accounts can have
     * the same name, and none of them is to have the sign-ins of another's.
     */
    async open(name: unknown, egress: SiteEgress, account: string): Promise<StreamAnswer> {
      if (isClosed) return { refused: 'not-lent' }
      if (typeof name !== 'string' || !PROFILE.test(name)) return { refused: 'reserved' }
      const profile = join(folderOf(account), name)
      if (!browsers.has(profile) && !makeRoom()) return { failed: 'busy' }
      const browser = browsers.get(profile) ?? begin(profile, egress)
      browser.egress = egress
      const driven = await browser.started.catch(() => undefined)
      const way = driven && (await browser.program?.connect(driven))
      if (!way) return { failed: 'no-chrome' }
      const socket = guardBrowser(way, driven)
      if (!isCurrent(browser)) {
        socket.destroy()
        return { failed: 'no-chrome' }
      }
      browser.callOffIdle()
      browser.streams.add(socket)
      socket.on('close', () => {
        browser.streams.delete(socket)
        if (browser.streams.size === 0 && isCurrent(browser)) rest(browser)
      })
      return { socket }
    },
    /**
     * Earlier versions had one folder for all bots of a name. With one account that is its own from now on; where there are
     * several, it goes, for which nobody waits.
     */
    async settleFormer([account, ...others]: readonly string[]) {
      if (account === undefined) return
      const own = join(root, folderOf(account))
      const failed = ({ message }: Error) => log(`bots' browsers: ${message}`)
      const found = await readdir(root, { withFileTypes: true }).catch(() => [])
      for (const { name } of found.filter((one) => one.isDirectory() && PROFILE.test(one.name)))
        if (others.length > 0) void rm(join(root, name), { recursive: true }).catch(failed)
        else
          await mkdir(own, { recursive: true, mode: 0o700 })
            .then(() => rename(join(root, name), join(own, name)))
            .catch(failed)
    },
    running: () => [...browsers.keys()],
    /** Their sign-ins stay. */
    stopAll,
    /** Settles once all have saved what they have. */
    async close() {
      isClosed = true
      stopAll()
      await Promise.all(ending.values())
    },
  }
}
export type BotBrowsers = ReturnType<typeof createBotBrowsers>
