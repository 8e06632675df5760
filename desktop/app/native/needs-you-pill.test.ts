import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createNeedsYouPill, needsYouPillBounds } from './needs-you-pill.ts'
import { needsYouView } from './needs-you-view.ts'

const view = (id: string) => ({ id, count: 2, title: 'Run it?', actions: [{ id: 'allow', label: 'Allow' }] })

function start() {
  const { shell, inside } = createMemoryShell()
  const clock = createMadeUpClock()
  const acted: string[][] = []
  const aside: AppWindow[] = []
  const pill = createNeedsYouPill({
    windows: shell.windows,
    setAside: (window) => aside.push(window),
    onAction: (...answer) => acted.push(answer),
    clock,
  })
  return {
    windows: shell.windows,
    pill,
    clock,
    acted,
    aside,
    /** The pill's window with a page that draws 120 high. */
    async opened() {
      const window = aside.at(-1)
      assert.ok(window)
      const page = inside(window.page)
      page.answerScripts(() => 120)
      await until('the page', () => !window.page.loading())
      await clock.pass(0)
      return { window, page, width: () => (window.state().visible ? window.box().width : 0) }
    },
  }
}

test('a page’s view is cut to what the pill can show, or dropped', () => {
  const read = needsYouView({
    count: 5000,
    id: 'a  b',
    title: ' Run  this\n command? ',
    from: 7,
    summary: 'x'.repeat(70),
    open: '  ',
    actions: [
      { id: 'rm -rf', label: 'Run' },
      { id: 'allow', label: 'y'.repeat(30) },
      { id: 'deny' },
      ...['deny', 'reply', 'close'].map((id) => ({ id, label: id })),
    ],
    theme: 'neon',
  })
  assert.deepEqual(read, {
    count: 999,
    id: 'a  b',
    title: 'Run this command?',
    from: '',
    summary: 'x'.repeat(60),
    open: 'Open',
    dismiss: 'Dismiss',
    actions: [
      { id: 'allow', label: 'y'.repeat(24) },
      { id: 'deny', label: 'deny' },
      { id: 'reply', label: 'reply' },
    ],
    theme: undefined,
  })
  assert.deepEqual(needsYouView({ id: 'a', count: 1, theme: 'light' })?.actions, [])
  for (const none of [undefined, null, 'text', { ...view('a'), count: 0 }, { ...view('a'), count: 1.5 }, view('')])
    assert.equal(needsYouView(none), undefined)
  for (const id of [7, 'x'.repeat(201)]) assert.equal(needsYouView({ ...view('a'), id }), undefined)
})

test('the pill hangs at the top of the screen, in its middle', () => {
  const area = { x: 0, y: 0, width: 1920, height: 1080 }
  assert.deepEqual(needsYouPillBounds(area, false, 10), { x: 810, y: 8, width: 300, height: 36 })
  assert.deepEqual(needsYouPillBounds({ ...area, x: 100, y: 30 }, true, 900), {
    x: 860,
    y: 38,
    width: 400,
    height: 220,
  })
})

test('the pill is as large as the app’s pages, as far as the screen has room', async () => {
  const { pill, clock, opened, windows } = start()
  const { page } = windows.make({ title: 'App', box: { width: 900, height: 700 } })
  pill.setAppFocused(false)
  pill.show(view('a'))
  const { window } = await opened()
  const boxes = []
  for (const zoom of [1, 2, 5]) {
    page.setZoom(zoom)
    pill.show(view(`${zoom}`))
    await clock.pass(0)
    boxes.push([window.page.zoom(), Object.values(window.box())])
  }
  assert.deepEqual(boxes, [
    [1, [520, 38, 400, 120]],
    [2, [320, 46, 800, 240]],
    [3.6, [0, 58, 1440, 432]],
  ])
})

test('a new thing drops the card for a moment, once the person is elsewhere', async () => {
  const { pill, clock, opened } = start()
  pill.show(view('a'))
  const { window, width } = await opened()
  assert.equal(width(), 0)
  pill.setAppFocused(false)
  await clock.pass(0)
  assert.deepEqual([width(), window.box().height, window.state().focused], [400, 120, false])
  await clock.pass(6_000)
  assert.equal(width(), 300)
  pill.show(view('a'))
  await clock.pass(0)
  assert.equal(width(), 300)
  pill.show(view('b'))
  await clock.pass(0)
  assert.equal(width(), 400)
  pill.show(undefined)
  await clock.pass(180)
  assert.equal(width(), 0)
  pill.show(view('b'))
  await clock.pass(0)
  assert.equal(width(), 400)
})

test('the card stays open under the pointer, and folds at a click', async () => {
  const { pill, clock, opened } = start()
  pill.setAppFocused(false)
  pill.show(view('a'))
  const { page, width } = await opened()
  page.tell('needs-you-pill:hover', true)
  await clock.pass(7_000)
  assert.equal(width(), 400)
  page.tell('needs-you-pill:hover', false)
  await clock.pass(6_000)
  assert.equal(width(), 300)
  page.tell('needs-you-pill:toggle')
  await clock.pass(10_000)
  assert.equal(width(), 400)
  page.tell('needs-you-pill:fold')
  await clock.pass(0)
  assert.equal(width(), 300)
})

test('only an answer to what the person can have read gets through', async () => {
  const { pill, clock, acted, opened } = start()
  pill.setAppFocused(false)
  pill.show(view('a'))
  const { page } = await opened()
  const press = (id: string, action = 'allow') => page.tell('needs-you-pill:act', id, action)
  press('a')
  await clock.pass(500)
  press('b')
  press('a', 'launch')
  assert.deepEqual(acted.splice(0), [])
  press('a')
  assert.deepEqual(acted.splice(0), [['a', 'allow']])

  pill.show(view('b'))
  await clock.pass(200)
  press('b')
  await clock.pass(400)
  press('b')
  assert.deepEqual(acted, [])
  await clock.pass(500)
  press('b')
  assert.deepEqual(acted, [['b', 'allow']])
})

test('a drawing that comes back late doesn’t show the pill over the app', async () => {
  const { pill, clock, opened } = start()
  pill.show(view('a'))
  const { page, width } = await opened()
  const { promise, resolve } = Promise.withResolvers<number>()
  page.answerScripts(() => promise)
  pill.setAppFocused(false)
  pill.setAppFocused(true)
  resolve(120)
  await clock.pass(0)
  assert.equal(width(), 0)
})

test('a pill that was closed or whose page crashed comes anew with the next view', async () => {
  const { pill, aside, opened } = start()
  pill.setAppFocused(false)
  pill.show(view('a'))
  await opened()
  pill.close()
  pill.show(view('b'))
  const { page } = await opened()
  page.crash()
  pill.show(view('c'))
  assert.deepEqual(
    aside.map((window) => window.alive()),
    [false, false, true],
  )
})
