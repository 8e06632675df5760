import { deepEqual, equal, notEqual, ok, rejects, throws } from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { until } from '../memory/turns.ts'
import type { Page } from '../pages.ts'
import type { Download } from '../profiles.ts'
import type { Shell } from '../shell.ts'
import type { AppWindow, WindowOptions } from '../windows.ts'
import type { Hands } from './hands.ts'

type Behaviour = (shell: Shell, hands: Hands) => Promise<void>

/**
 * What every shell does alike. The rows run in order on one shell, as one long life of an app: the first waits until
 * it is ready, the last quits it. Windows left open by a row are destroyed after it.
 */
export const behaviours: Readonly<Record<string, Behaviour>> = {
  async 'the app is ready only once its module has loaded'({ life }) {
    const order: string[] = []
    const ready = life.ready().then(() => order.push('ready'))
    await Promise.resolve()
    order.push('loaded')
    equal(life.locale(), '')
    await ready
    deepEqual(order, ['loaded', 'ready'])
  },

  async 'a new window is announced before it is shown, then comes forward'(shell, hands) {
    const announced: boolean[] = []
    const focused: AppWindow[] = []
    const offs = [
      shell.life.on('window', (window) => announced.push(window.state().visible)),
      shell.life.on('focus', (window) => focused.push(window)),
    ]
    const window = open(shell, hands)
    deepEqual(announced, [false])
    equal(window.state().visible, true)
    await soon('the focus', () => focused.includes(window) && window.state().focused)
    for (const off of offs) off()
  },

  async 'a window that refuses to close stays, and is asked each time'(shell, hands) {
    const window = open(shell, hands)
    const heard: string[] = []
    const off = window.on('close', (request) => {
      heard.push('close')
      request.refuse()
    })
    window.on('closed', () => heard.push('closed'))
    window.close()
    window.close()
    equal(window.alive(), true)
    off()
    window.close()
    await soon('the end', () => heard.includes('closed'))
    deepEqual(heard, ['close', 'close', 'closed'])
  },

  async 'a destroyed window is gone without being asked, and its page with it'(shell, hands) {
    const window = open(shell, hands)
    const { page } = window
    const heard: string[] = []
    window.on('close', () => heard.push('close'))
    window.on('closed', () => heard.push('closed'))
    page.on('destroyed', () => heard.push('destroyed'))
    window.destroy()
    equal(window.alive(), false)
    equal(page.alive(), false)
    await soon('both ends', () => heard.length === 2)
    deepEqual(heard.toSorted(), ['closed', 'destroyed'])
    for (const use of [window.state, window.close, window.destroy, page.url, page.reload]) throws(use)
    await rejects(async () => page.load(hands.site('/')))
    ok(!shell.windows.all().includes(window))
  },

  async 'a window closes with its parent'(shell, hands) {
    const parent = open(shell, hands)
    const child = open(shell, hands, { parent })
    parent.close()
    await soon('the end of the child', () => !child.alive())
  },

  async 'the last window to close is news once, each time'(shell, hands) {
    const news: string[] = []
    const off = shell.life.on('no-windows', () => news.push('none left'))
    const openOne = () => {
      const window = open(shell, hands)
      window.on('closed', () => news.push('closed'))
      return window
    }
    const windows = [openOne(), openOne()]
    for (const window of windows) window.destroy()
    await soon('the news', () => news.includes('none left'))
    openOne().close()
    await soon('the second news', () => news.length > 4)
    deepEqual(news, ['closed', 'closed', 'none left', 'closed', 'none left'])
    off()
  },

  async 'a hidden window runs its page and can be shown without taking the keyboard'(shell, hands) {
    const front = open(shell, hands)
    await soon('the focus', () => front.state().focused)
    const window = open(shell, hands, { hidden: true })
    await window.page.load(hands.site('/'))
    equal(window.state().visible, false)
    window.show('quiet')
    equal(window.state().visible, true)
    equal(front.state().focused, true)
  },

  async 'a minimised window is still open and knows its place'(shell, hands) {
    const window = open(shell, hands, { box: { x: 60, y: 70, width: 500, height: 400 } })
    await soon('the focus', () => window.state().focused)
    window.set('minimised')
    await soon('the small window', () => window.state().minimised)
    ok(shell.windows.all().includes(window))
    const { width, height } = window.box('normal')
    deepEqual([width, height], [500, 400])
    window.set('normal')
    await soon('the window again', () => !window.state().minimised)
  },

  async 'a page names its window unless that is refused'(shell, hands) {
    const window = open(shell, hands, { title: 'First' })
    await window.page.load(hands.site('/'))
    await hands.setTitle(window.page, 'From the page')
    await soon('the title', () => window.title() === 'From the page')
    const offered: string[] = []
    window.on('page-title', ({ title, refuse }) => {
      offered.push(title)
      refuse()
    })
    await hands.setTitle(window.page, 'Refused')
    await soon('the offer', () => offered.includes('Refused'))
    equal(window.title(), 'From the page')
    equal(window.page.title(), 'Refused')
  },

  async 'a view stands in a window as a page of its own, and runs on when taken off'(shell, hands) {
    const window = open(shell, hands)
    const view = shell.windows.view({ bridge: { script: hands.bridge } })
    window.attach(view)
    view.place({ x: 0, y: 0, width: 100, height: 100 })
    await view.page.load(hands.site('/view'))
    equal(shell.windows.holding(view.page), window)
    equal(shell.windows.holding(window.page), window)
    equal(view.page.main.parent(), undefined)
    window.detach(view)
    equal(shell.windows.holding(view.page), undefined)
    await view.page.load(hands.site('/again'))
    view.destroy()
    equal(view.page.alive(), false)
  },

  async 'a load tells its steps in order'(shell, hands) {
    const { page } = open(shell, hands)
    const order = record(page)
    const load = page.load(hands.site('/a'))
    equal(page.loading(), true)
    equal(order.length, 0)
    await load
    equal(page.url(), hands.site('/a'))
    await soon('the stop', () => order.includes('stopped'))
    equal(page.loading(), false)
    deepEqual(order, ['started', 'asked', 'navigated', 'document-ready', 'finished', 'stopped'])
  },

  async 'a failed load says why, and its error page finishes'(shell, hands) {
    const { page } = open(shell, hands)
    const order = record(page)
    await rejects(page.load(hands.dead), { name: 'LoadError', code: -312, main: true, url: hands.dead })
    await soon('the stop', () => order.includes('stopped'))
    deepEqual(order, ['started', 'asked', 'failed -312', 'navigated', 'document-ready', 'finished', 'stopped'])
    equal(page.url(), hands.dead)
    await page.load(hands.site('/'))
  },

  async 'a newer load takes the place of an older one'(shell, hands) {
    const { page } = open(shell, hands)
    const order = record(page)
    const older = rejects(page.load(hands.site('/silent')), { code: -3 })
    await soon('the start', () => order.includes('started'))
    await page.load(hands.site('/newer'))
    await older
    await soon('the stop', () => order.includes('stopped'))
    equal(page.url(), hands.site('/newer'))
    equal(order.filter((step) => step === 'stopped').length, 1)
  },

  async 'a guard judges what a page starts, not what the app loads'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const asked: string[] = []
    const off = page.guard(({ url, frame, redirect }) => {
      asked.push(url)
      return frame !== page.main || redirect || !url.includes('forbidden')
    })
    await page.load(hands.site('/forbidden-to-pages'))
    deepEqual(asked, [])
    await hands.follow(page, hands.site('/forbidden'))
    await soon('the question', () => asked.length > 0)
    await hands.follow(page, hands.site('/allowed'))
    await soon('the new page', () => page.url() === hands.site('/allowed'))
    deepEqual(asked, [hands.site('/forbidden'), hands.site('/allowed')])
    off()
  },

  async 'a refused navigation leaves the old page as it was'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const navigated: string[] = []
    page.on('navigated', ({ url }) => navigated.push(url))
    let asked = false
    page.guard(() => {
      asked = true
      return false
    })
    await hands.follow(page, hands.site('/away'))
    await soon('the question', () => asked && !page.loading())
    equal(page.url(), hands.site('/home'))
    equal(hands.headers('/away'), undefined)
    shell.hub.answer('still-there', () => 'yes')
    equal(await hands.call(page, 'still-there'), 'yes')
    deepEqual(navigated, [])
  },

  async 'redirects are judged, also those of a load by the app'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const asked: unknown[] = []
    const off = page.guard(({ url, redirect }) => {
      asked.push([url, redirect])
      return !url.endsWith('/b')
    })
    await page.load(hands.site('/moved/a'))
    equal(page.url(), hands.site('/a'))
    await rejects(page.load(hands.site('/moved/b')), { code: -3 })
    equal(page.url(), hands.site('/a'))
    deepEqual(asked, [
      [hands.site('/a'), true],
      [hands.site('/b'), true],
    ])
    off()
  },

  async 'a frame inside a page is judged by its own name'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const asked = new Map<string, boolean>()
    page.guard(({ url, frame }) => {
      asked.set(url, frame.main || frame.parent() !== page.main)
      return true
    })
    await hands.moveFrame(page, hands.site('/frame'), hands.elsewhere('/frame'))
    await soon('the question', () => asked.has(hands.elsewhere('/frame')))
    equal(asked.get(hands.elsewhere('/frame')), false)
    equal(page.url(), hands.site('/home'))
  },

  async 'a change of address within a page loads nothing'(shell, hands) {
    const page = await at(shell, hands, '/home')
    await soon('the stop', () => !page.loading())
    const news: string[] = []
    page.on('navigated', () => news.push('navigated'))
    page.on('navigated-in-page', ({ url }) => news.push(url))
    page.on('stopped', () => news.push('stopped'))
    await hands.moveWithin(page, hands.site('/home#part'))
    await soon('the stop', () => news.includes('stopped'))
    deepEqual(news, [hands.site('/home#part'), 'stopped'])
    equal(page.url(), hands.site('/home#part'))
    await page.load(hands.site('/home#other'))
    ok(!news.includes('navigated'))
  },

  async 'a new window opens only by the app’s rule, which may take its page'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const before = shell.windows.all().length
    const asked: unknown[] = []
    page.opening(({ url, frame }) => {
      asked.push([url, frame === page.main])
      return 'refuse'
    })
    await hands.openWindow(page, hands.site('/refused'))
    await soon('the question', () => asked.length === 1)
    const taken: Page[] = []
    page.opening(() => (opened) => {
      taken.push(opened)
      open(shell, hands, { adopt: opened, bridge: undefined })
    })
    await hands.openWindow(page, hands.site('/taken'))
    const opened = await soon('the new page', () => taken[0])
    await soon('its address', () => opened.url() === hands.site('/taken'))
    equal(shell.windows.holding(opened)?.page, opened)
    equal(shell.windows.all().length, before + 1)
    deepEqual(asked, [[hands.site('/refused'), true]])
  },

  async 'a page whose process died can load again'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const gone: unknown[] = []
    const off = shell.life.on('page-gone', (news) => gone.push(news.page))
    page.on('gone', ({ reason }) => gone.push(reason))
    await hands.crash(page)
    await soon('the news', () => gone.length === 2)
    ok(gone.includes(page) && gone.includes('crashed'))
    equal(page.alive(), true)
    await page.load(hands.site('/again'))
    equal(page.url(), hands.site('/again'))
    off()
  },

  async 'a call knows its page and frame, and carries every kind of value'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const value = { text: 'é', list: [1, null, true], bytes: Uint8Array.of(0, 255), none: undefined }
    const heard: unknown[] = []
    const off = shell.hub.answer('echo', (from, ...values) => {
      heard.push(from.page === page, from.frame === page.main, from.frame?.url(), ...values)
      return { ...value, more: 'back' }
    })
    deepEqual(await hands.call(page, 'echo', value, 2), { ...value, more: 'back' })
    deepEqual(heard, [true, true, hands.site('/home'), value, 2])
    off()
    await rejects(hands.call(page, 'echo'))
  },

  async 'what a handler throws reaches the page word for word'(shell, hands) {
    const page = await at(shell, hands, '/home')
    shell.hub.answer('fails', async () => {
      throw new RangeError('No more "rooms" left.')
    })
    shell.hub.answerNow('fails-now', () => {
      throw new Error('Not now.')
    })
    await rejects(hands.call(page, 'fails'), {
      message: `Error invoking remote method 'fails': RangeError: No more "rooms" left.`,
    })
    await rejects(hands.callNow(page, 'fails-now'), /Not now\./)
  },

  async 'a page can wait for an answer from memory'(shell, hands) {
    const page = await at(shell, hands, '/home')
    shell.hub.answerNow('add', (from, a, b) => (from.page === page ? Number(a) + Number(b) : -1))
    equal(await hands.callNow(page, 'add', 2, 3), 5)
  },

  async 'a page’s own listeners keep its messages from the hub'(shell, hands) {
    const page = await at(shell, hands, '/home')
    const heard: unknown[] = []
    shell.hub.hear('note', (from, value) => heard.push(['hub', from.page === page, value]))
    await hands.tell(page, 'note', 1)
    await soon('the first message', () => heard.length === 1)
    const off = page.hear('note', (value) => heard.push(['page', value]))
    await hands.tell(page, 'note', 2)
    await soon('the second message', () => heard.length === 2)
    off()
    await hands.tell(page, 'note', 3)
    await soon('the third message', () => heard.length === 3)
    deepEqual(heard, [
      ['hub', true, 1],
      ['page', 2],
      ['hub', true, 3],
    ])
  },

  async 'a message reaches the document that is there, and no later one'(shell, hands) {
    const page = await at(shell, hands, '/home')
    page.send('news', 'first', { list: [1] })
    await soon('the message', async () => (await hands.heard(page)).length === 1)
    deepEqual(await hands.heard(page), [['news', 'first', { list: [1] }]])
    page.send('nobody-listens', 1)
    equal((await hands.heard(page)).length, 1)
  },

  async 'a bridge gets its switches anew for each document'(shell, hands) {
    let documents = 0
    const bridge = { script: hands.bridge, switches: () => [`--document=${documents}`] }
    const { page } = open(shell, hands, { bridge })
    for (documents of [1, 2]) {
      await page.load(hands.site('/'))
      deepEqual(await hands.switches(page), [`--document=${documents}`])
    }
  },

  async 'partitions keep their cookies apart, and each is announced once'(shell, hands) {
    const made: (string | undefined)[] = []
    const off = shell.profiles.onMade(({ partition }) => made.push(partition))
    const url = hands.site('/cookies')
    const [red, blue] = ['red', 'blue'].map((name) => shell.profiles.get(name))
    deepEqual(made, ['red', 'blue'])
    await red?.cookies.set(url, { name: 'sort', value: 'red' })
    equal((await red?.cookies.list(url))?.[0]?.value, 'red')
    deepEqual(await blue?.cookies.list(url), [])
    await at(shell, hands, '/cookies', { partition: 'blue' })
    equal(hands.headers('/cookies')?.cookie, undefined)
    await at(shell, hands, '/cookies', { partition: 'red' })
    equal(hands.headers('/cookies')?.cookie, 'sort=red')
    await red?.fetch(url)
    equal(hands.headers('/cookies')?.cookie, 'sort=red')
    await red?.cookies.remove(url, 'sort')
    deepEqual(await red?.cookies.list(url), [])
    deepEqual(made, ['red', 'blue'])
    off()
  },

  async 'a permission needs the app’s yes'(shell, hands) {
    const page = await at(shell, hands, '/home', { partition: 'strict' })
    equal(await hands.askToNotify(page), false)
    const asked: unknown[] = []
    shell.profiles.get('strict').setPermissions({
      async ask(request) {
        asked.push([request.page === page, request.name, request.isMainFrame])
        return true
      },
      check: () => false,
    })
    equal(await hands.askToNotify(page), true)
    deepEqual(asked, [[true, 'notifications', true]])
  },

  async 'the app decides on requests to this computer'(shell, hands) {
    const page = await at(shell, hands, '/home', { partition: 'guarded' })
    const off = shell.profiles.get('guarded').localRequests(({ url }) => {
      if (url.endsWith('/closed')) return 'refuse'
      return { 'x-owner': 'me' }
    })
    equal(await hands.fetch(page, hands.site('/open')), 200)
    equal(hands.headers('/open')?.['x-owner'], 'me')
    notEqual(await hands.fetch(page, hands.site('/closed')), 200)
    equal(hands.headers('/closed'), undefined)
    off()
    await hands.fetch(page, hands.site('/open'))
    equal(hands.headers('/open')?.['x-owner'], undefined)
  },

  async 'a download is saved where the app says'(shell, hands) {
    const page = await at(shell, hands, '/home', { partition: 'saving' })
    const path = join(shell.life.folder('temp'), `saved-${process.pid}`)
    const begun = new Promise<Download>((offer) => {
      shell.profiles.get('saving').onDownload((download) => {
        download.saveTo(path)
        offer(download)
      })
    })
    page.download(hands.site('/moved/report.txt'))
    const download = await begun
    deepEqual(await download.ended, { state: 'completed', path })
    equal(download.page, page)
    equal(download.name, 'report.txt')
    deepEqual(download.urls, [hands.site('/moved/report.txt'), hands.site('/report.txt')])
    await readFile(path)
  },

  async 'a box answers the pressed button, or its way out when it is closed'(shell, hands) {
    const question = { kind: 'question', message: 'Sure?', buttons: ['Yes', 'Later', 'No'], cancel: 2 } as const
    const over = open(shell, hands)
    const answered = shell.desk.ask(question, over)
    const allAnswered = shell.desk.asking()
    notEqual(allAnswered, undefined)
    await hands.answer('Later')
    equal(await answered, 1)
    await allAnswered
    const closing = new AbortController()
    const closed = shell.desk.ask(question, undefined, closing.signal)
    closing.abort()
    equal(await closed, 2)
    equal(shell.desk.asking(), undefined)
    deepEqual(shell.windows.all(), [over])
  },

  async 'a chosen row does its work once the menu is closed'(shell, hands) {
    const window = open(shell, hands)
    const order: string[] = []
    const rows = [
      { id: 'copy', label: 'Copy', click: () => order.push('copy') },
      { id: 'paste', label: 'Paste', click: () => order.push('paste') },
    ]
    const closed = shell.desk.popUpMenu(rows, window, { x: 10, y: 10 }).then(() => order.push('closed'))
    await hands.choose('paste')
    await closed
    await soon('the work', () => order.length === 2)
    deepEqual(order, ['closed', 'paste'])
  },

  async 'the clipboard keeps a text'({ desk }) {
    await desk.clipboard.writeText('Zwölf\nBoxkämpfer')
    equal(await desk.clipboard.readText(), 'Zwölf\nBoxkämpfer')
    ok((await desk.clipboard.formats()).includes('text/plain'))
  },

  async 'a child answers on its port until it ends'(_, hands) {
    const child = hands.startEcho()
    const heard: unknown[] = []
    let code: number | undefined
    child.on('message', (message) => heard.push(message))
    child.on('exit', (exit) => {
      code = exit
    })
    await new Promise<void>((spawned) => child.on('spawn', () => spawned()))
    ok(child.pid)
    // Messages can be lost until the program listens.
    await soon('an answer', () => {
      if (heard.length === 0) child.post({ list: [1, 'two'] })
      return heard.length > 0
    })
    deepEqual(heard[0], { list: [1, 'two'] })
    child.post('end')
    await soon('the end', () => code !== undefined)
    equal(code, 7)
    equal(child.stop(), false)
    throws(() => child.post('anyone?'))
  },

  async 'a secret comes back whole, and a changed one not at all'({ secrets }) {
    const bytes = await secrets.encrypt('the key')
    ok(!Buffer.from(bytes).includes('the key'))
    equal(await secrets.decrypt(bytes), 'the key')
    const changed = Uint8Array.from(bytes)
    changed.set([(changed.at(-1) ?? 0) ^ 1], changed.length - 1)
    await rejects(secrets.decrypt(changed))
  },

  async 'quitting can be held back, and any window can refuse it'(shell, hands) {
    let requests = 0
    const window = open(shell, hands)
    const off = shell.life.on('quit', ({ hold }) => {
      requests += 1
      if (requests < 3) hold()
    })
    const refusal = window.on('close', ({ refuse }) => refuse())
    shell.life.quit()
    shell.life.quit()
    equal(window.alive(), true)
    shell.life.quit()
    equal(requests, 3)
    equal(window.alive(), true)
    deepEqual(hands.exits(), [])
    off()
    refusal()
  },

  async 'quitting asks, closes the windows and ends, in this order'(shell, hands) {
    const order: string[] = []
    const window = open(shell, hands)
    shell.life.on('quit', () => order.push('quit'))
    window.on('close', () => order.push('close'))
    window.on('closed', () => order.push('closed'))
    shell.life.on('last-stage', () => order.push('last stage'))
    shell.life.quit()
    await soon('the end', () => hands.exits().length > 0)
    deepEqual(order, ['quit', 'close', 'closed', 'last stage'])
    deepEqual(hands.exits(), [0])
  },
}

/** A busy machine may take this long to open a page. */
export const patience = 30_000
const soon = <Found>(what: string, find: Parameters<typeof until<Found>>[1]) => until(what, find, patience)

function open(shell: Shell, hands: Hands, options: Partial<WindowOptions> = {}): AppWindow {
  const bridge = { script: hands.bridge }
  return shell.windows.make({ title: 'Contract', box: { width: 600, height: 400 }, bridge, ...options })
}

async function at(shell: Shell, hands: Hands, path: string, options?: Partial<WindowOptions>): Promise<Page> {
  const { page } = open(shell, hands, options)
  await page.load(hands.site(path))
  return page
}

/** The steps of the page's loads, as they come. */
function record(page: Page): string[] {
  const order: string[] = []
  for (const step of ['started', 'asked', 'navigated', 'document-ready', 'finished', 'stopped'] as const) {
    page.on(step, () => order.push(step))
  }
  page.on('failed', ({ code }) => order.push(`failed ${code}`))
  return order
}
