import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Box } from '../../../platform/geometry.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createWindowStateFile, leastSize, parseWindowState, resolveWindowState } from './window-state.ts'

const box = (x: number, y: number, width: number, height: number): Box => ({ x, y, width, height })
const primary = box(0, 0, 1920, 1040)
const second = box(1920, 0, 1280, 1000)

test('a stored state counts only as a whole', () => {
  const bounds = box(10, 20, 900, 700)
  assert.deepEqual(parseWindowState({ bounds, maximized: true, more: 1 }), { bounds, maximized: true })
  assert.deepEqual(parseWindowState({ bounds, maximized: 'true' }), { bounds, maximized: false })
  assert.deepEqual(parseWindowState({ bounds }), { bounds, maximized: false })
  const { height: _, ...noHeight } = bounds
  for (const broken of [{ ...bounds, x: 10.5 }, { ...bounds, x: '10' }, { ...bounds, width: 0 }, noHeight, null])
    assert.equal(parseWindowState({ bounds: broken, maximized: true }), undefined)
})

test('a window opens wholly on a screen that is there', () => {
  const cases: [what: string, saved: Box, areas: Box[], opened: Box][] = [
    ['where it was', box(100, 50, 1000, 800), [primary], box(100, 50, 1000, 800)],
    ['back from the edge', box(1500, -40, 1000, 800), [primary], box(920, 0, 1000, 800)],
    ['no larger than its screen', box(2000, 10, 1500, 1500), [primary, second], second],
    ['no smaller than it can be', box(10, 10, 300, 200), [primary], box(10, 10, 840, 620)],
    ['smaller on a small screen', box(10, 10, 300, 200), [box(0, 30, 800, 500)], box(0, 30, 800, 500)],
    ['on the screen that shows more of it', box(1800, 0, 900, 700), [primary, second], box(1920, 0, 900, 700)],
    ['on the first of two that show the same', box(1420, 0, 1000, 700), [primary, second], box(920, 0, 1000, 700)],
    ['centred when its screen is gone', box(5000, 0, 1041, 700), [primary, second], box(440, 170, 1041, 700)],
    ['past screens that can’t be', box(0, 0, 900, 700), [box(0, 0, 0, 0), second], box(2110, 150, 900, 700)],
  ]
  for (const [what, bounds, areas, opened] of cases)
    assert.deepEqual(resolveWindowState({ bounds, maximized: true }, areas), { bounds: opened, maximized: true }, what)

  const unplaced = (width: number, height: number) => ({ bounds: { width, height }, maximized: false })
  assert.deepEqual(resolveWindowState(undefined, [box(0, 0, 1000, 700)]), unplaced(1000, 700))
  assert.deepEqual(resolveWindowState({ bounds: primary, maximized: true }, []), unplaced(1040, 760))
})

test('the least size never exceeds a small screen', () => {
  assert.deepEqual(leastSize({ width: 1040, height: 500 }), { width: 840, height: 500 })
})

function keptWindow({ hidden = false } = {}) {
  const path = join(mkdtempSync(join(tmpdir(), 'window-')), 'data', 'window-state.json')
  const clock = createMadeUpClock()
  const log: string[] = []
  const disk = jsonFile(path)
  let writes = 0
  const write = (value: unknown) => {
    writes += 1
    disk.write(value)
  }
  const keeper = createWindowStateFile({ file: { ...disk, write }, log: (line) => log.push(line), clock })
  const { shell, inside } = createMemoryShell()
  const options = { title: '', box: box(10, 20, 900, 700), bridge: { script: '' }, hidden }
  const window = shell.windows.make(options)
  keeper.install(window)
  return { keeper, window, clock, log, path, writes: () => writes, received: inside(window.page).received }
}

test('moving a window saves its last place once, and closing it saves at once', async () => {
  const { keeper, window, clock, path, writes } = keptWindow()
  assert.equal(keeper.read(), undefined)
  for (let x = 1; x <= 10; x += 1) {
    window.place({ x: x + 0.4 })
    await clock.pass(25)
  }
  await clock.pass(224)
  assert.equal(writes(), 0)
  await clock.pass(1)
  assert.equal(writes(), 1)
  assert.equal(readFileSync(path, 'utf8'), '{"bounds":{"x":10,"y":20,"width":900,"height":700},"maximized":false}')

  const off = window.on('close', ({ refuse }) => refuse())
  window.place({ x: 50 })
  await settle()
  window.close()
  assert.deepEqual([writes(), clock.waits(), keeper.read()?.bounds.x], [2, [], 50], 'also when it only hides')
  off()
  window.close()
  assert.equal(writes(), 3)
})

test('a maximised window keeps the size to come back to, and its page hears of it', async () => {
  const { keeper, window, clock, received } = keptWindow()
  await window.page.load('https://a.example/')
  window.set('maximised')
  await clock.pass(250)
  assert.deepEqual(keeper.read(), { bounds: box(10, 20, 900, 700), maximized: true })
  window.set('normal')
  await clock.pass(250)
  assert.equal(keeper.read()?.maximized, false)
  const channel = 'window:maximized-changed'
  assert.deepEqual(received, [
    [channel, true],
    [channel, false],
  ])
})

test('a launch that ends before its window shows leaves the saved place alone', async () => {
  const { window, clock, writes } = keptWindow({ hidden: true })
  window.place({ x: 0 })
  await clock.pass(250)
  window.close()
  assert.equal(writes(), 0)
})

test('a damaged file reads as none, and a failed save is told', () => {
  const { keeper, window, log, path } = keptWindow()
  keeper.write(window)
  writeFileSync(path, '{not json')
  assert.equal(keeper.read(), undefined)
  const failing = createWindowStateFile({
    file: { read: assert.fail, write: () => assert.fail('disk full') },
    log: (line) => log.push(line),
  })
  failing.write(window)
  window.destroy()
  failing.write(window)
  assert.deepEqual(log, ['window state save failed: disk full'])
})
