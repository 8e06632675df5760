import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock } from 'node:test'
import { fileURLToPath } from 'node:url'
import { patience } from '../contract/behaviours.ts'
import type { Hands } from '../contract/hands.ts'
import { testBehaviours } from '../contract/run.ts'
import { openSite } from '../contract/site.ts'
import type { Desk } from '../desk.ts'
import { until } from '../memory/turns.ts'
import type { Page } from '../pages.ts'
import type { Sheets } from './desk/sheets.ts'
import { startScreen } from './display/test-screen.ts'
import { createLinuxShell } from './shell.ts'

testBehaviours('the shell on Linux', async () => {
  const screen = await startScreen({ manager: true })
  const home = mkdtempSync(join(tmpdir(), 'contract-'))
  const exit = mock.method(process, 'exit', () => {})
  const site = await openSite()
  const shell = await createLinuxShell({
    facts: { packaged: true, name: 'Contract', version: '1.0.0' },
    folder(name) {
      mkdirSync(join(home, name), { recursive: true })
      return join(home, name)
    },
    entry: 'contract',
    icon: '',
    windowIcon: '',
    command: [process.execPath],
    args: [],
    env: { ...process.env, HOME: home },
    log: (line) => void (process.env.SHOW_LOG && console.error(line)),
  })
  const sheets = (shell.desk as Sheets & Desk).all

  const hands: Hands = {
    ...site,
    bridge,
    call: (page, channel, ...values) => inPage(page, `bridge.call(${parameters(channel, ...values)})`),
    callNow: (page, channel, ...values) => inPage(page, `bridge.callNow(${parameters(channel, ...values)})`),
    tell: async (page, channel, ...values) =>
      void (await inPage(page, `bridge.tell(${parameters(channel, ...values)})`)),
    heard: async (page) => (await inPage(page, 'bridge.heard()')) as unknown[][],
    switches: (page) => inPage(page, 'bridge.switches()'),
    follow: (page, url) => later(page, `location.href = ${literal(url)}`),
    moveWithin: (page, url) => later(page, `history.pushState(null, '', ${literal(url)})`),
    async openWindow(page, url) {
      await page.debug.attach()
      // Without a click the engine would take it for an unwanted window.
      const expression = `void window.open(${literal(url)})`
      await page.debug.command('Runtime.evaluate', { expression, userGesture: true })
    },
    setTitle: (page, text) => later(page, `document.title = ${literal(text)}`),
    moveFrame: (page, first, second) =>
      later(
        page,
        `const frame = document.createElement('iframe')
        frame.src = ${literal(first)}
        frame.addEventListener('load', () => { frame.src = ${literal(second)} }, { once: true })
        document.body.append(frame)`,
      ),
    askToNotify: async (page) => (await inPage(page, 'Notification.requestPermission()')) === 'granted',
    fetch: async (page, url) =>
      (await inPage(page, `fetch(${literal(url)}).then(({ status }) => status, () => 'failed')`)) as number | 'failed',
    async crash(page) {
      await page.debug.attach()
      page.debug.command('Page.crash').catch(() => {})
    },
    answer: (button) =>
      press(`[...document.querySelectorAll('button')].find((b) => b.innerText === ${literal(button)})`),
    choose: (id) => press(`document.querySelector('[data-id=${literal(id)}]')`),
    startEcho() {
      const entry = fileURLToPath(new URL('../contract/echo.ts', import.meta.url))
      return shell.startChild(entry, { name: 'echo', env: { PATH: process.env.PATH ?? '' } })
    },
    exits: () => exit.mock.calls.map(({ arguments: [code] }) => Number(code)),
  }

  return {
    shell,
    hands,
    async end() {
      if (!exit.mock.callCount()) shell.life.quit()
      await until('the end of the engine', () => exit.mock.callCount() > 0, patience)
      exit.mock.restore()
      site.close()
      await screen.stop()
      rmSync(home, { recursive: true, force: true })
    },
  }

  /** Clicks this element as soon as one of the layer's own windows shows it. */
  async function press(element: string) {
    const click = `(() => { const it = ${element}; it?.click(); return !!it })()`
    await until(
      `${element} to press`,
      () => {
        const open = sheets().filter((sheet) => sheet.alive() && sheet.state().visible)
        return Promise.any(open.map(async ({ page }) => (await page.run(click)) || Promise.reject())).catch(() => false)
      },
      patience,
    )
  }
})

const bridge = `
  const heard = []
  shell.on('news', (...values) => heard.push(['news', ...values]))
  shell.expose('bridge', {
    call: shell.call, callNow: shell.callNow, tell: shell.tell,
    heard: () => heard, switches: () => shell.switches,
  })`

/** Runs in the page after this turn, so that the page may leave meanwhile. */
const later = async (page: Page, script: string) => void (await page.run(`void setTimeout(() => { ${script} })`))

/** What the expression answers or throws, whole: bytes and undefined fields too. */
async function inPage(page: Page, expression: string): Promise<unknown> {
  const outcome = await page.run(`(async () => {
    ${literal}
    try { return 'return ' + literal(await (${expression})) }
    catch (error) { return 'throw new Error(' + literal(error.message) + ')' }
  })()`)
  return new Function(String(outcome))()
}

const parameters = (...values: unknown[]) => values.map(literal).join()

/** The value as a piece of JavaScript. Also runs in pages, so it stands alone. */
function literal(value: unknown): string {
  if (value instanceof Uint8Array) return `Uint8Array.of(${value})`
  if (Array.isArray(value)) return `[${value.map(literal)}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'undefined'
  return `{${Object.entries(value).map(([name, part]) => `${JSON.stringify(name)}:${literal(part)}`)}}`
}
