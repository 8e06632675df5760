import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItem } from '../../../platform/desk.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { nextTurn } from '../../../platform/memory/turns.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { openSystemTray } from './system-tray.ts'

async function start() {
  const { shell, seen, person } = createMemoryShell()
  const told: string[] = []
  const way: MenuItem[] = []
  const words = { ...createNativeText({ saved: 'en' }) }
  const window = shell.windows.make({ title: '', box: { width: 800, height: 600 } })
  const tray = await openSystemTray({
    desk: shell.desk,
    icon: shell.pictures.read(''),
    getWindow: () => window,
    onQuit: () => told.push('quit'),
    wayHome: () => way,
    t: (key) => words.t(key),
    log: assert.fail,
  })
  assert.ok(tray)
  const shown = () => [seen.tray?.tooltip, ...(seen.tray?.items ?? []).map(({ label }) => label ?? '-')]
  return { tray, words, window, seen, person, told, way, shown }
}
const plain = ['Marlzelk', 'Open Marlzelk', '-', 'Quit Marlzelk']

test('a click brings back a window that was minimised and then hidden', async () => {
  const { tray, window, seen, person, told, shown } = await start()
  assert.deepEqual(shown(), plain)
  window.set('maximised')
  window.set('minimised')
  tray.hide(window)
  assert.deepEqual([tray.isHidden(), window.state().visible, seen.look(window).offTaskbar], [true, false, true])
  person.clickTray()
  assert.deepEqual(
    [tray.isHidden(), window.state()],
    [false, { visible: true, focused: true, minimised: false, maximised: true, fullScreen: false }],
  )
  assert.equal(seen.look(window).offTaskbar, false)

  await person.choose('Quit Marlzelk')
  await nextTurn()
  assert.deepEqual(told, ['quit'])
  window.destroy()
  assert.equal(tray.show(), false)
})

test('lent rows stand above the app’s own, the way home among them, and outlast a change of language', async () => {
  const { tray, window, person, words, told, way, shown } = await start()
  way.push({ label: 'Open this computer', click: () => told.push('home') })
  tray.relabel()
  assert.deepEqual(shown(), ['Marlzelk', 'Open Marlzelk', 'Open this computer', '-', 'Quit Marlzelk'])
  window.set('minimised')
  await person.choose('Open this computer')
  await nextTurn()
  assert.deepEqual([told, window.state().minimised], [['home'], false])
  way.pop()
  tray.lending({ tooltip: 'Marlzelk: in use', items: [{ label: 'Pause' }] })
  assert.deepEqual(shown(), ['Marlzelk: in use', 'Pause', '-', ...plain.slice(1)])
  words.t = (key) => key
  tray.relabel()
  assert.deepEqual(shown(), ['Marlzelk: in use', 'Pause', '-', 'native.tray.open', '-', 'native.tray.quit'])
  tray.lending(undefined)
  assert.deepEqual(shown(), ['Marlzelk', 'native.tray.open', '-', 'native.tray.quit'])
})

test('without a place for icons the app runs on, and the log says so', async () => {
  const { shell } = createMemoryShell({ without: ['tray'] })
  const needs = {
    icon: shell.pictures.read(''),
    getWindow: () => undefined,
    onQuit() {},
    wayHome: () => [],
    t: (key: string) => key,
  }
  const lines: string[] = []
  const log = (line: string) => void lines.push(line)
  const broken = { addTray: async () => Promise.reject(new Error('no bus')) }
  assert.equal(await openSystemTray({ desk: shell.desk, log, ...needs }), undefined)
  assert.equal(await openSystemTray({ desk: broken, log, ...needs }), undefined)
  assert.deepEqual(lines, ['system tray unavailable: this desktop shows none', 'system tray unavailable: no bus'])
})
