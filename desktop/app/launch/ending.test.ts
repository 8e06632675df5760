import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createAllWindowsClosedQuit } from './all-windows-closed.ts'
import { createAppWindows } from './app-windows.ts'
import { installShutdown, quitOnSignals } from './shutdown.ts'
import { activateExistingWindow } from './single-instance.ts'

const options = { title: '', box: { width: 400, height: 300 } }

function lastWindow({ platform = 'linux' as NodeJS.Platform, stayOpen = false } = {}) {
  const { shell, seen } = createMemoryShell()
  const windows = createAppWindows(shell.windows)
  let quitting = false
  shell.life.on('quit', () => {
    quitting = true
  })
  const rule = createAllWindowsClosedQuit({
    life: shell.life,
    platform,
    allWindows: windows.all,
    stayOpen: () => stayOpen || quitting,
  })
  return { ...rule, seen, windows, open: () => shell.windows.make(options) }
}

test('the app quits with its last window, though not while it starts', () => {
  const app = lastWindow()
  app.open().destroy()
  assert.deepEqual(app.seen.exits, [])
  const window = app.open()
  const pill = app.open()
  app.windows.setAside(pill)
  app.settleStartup()
  assert.deepEqual(app.seen.exits, [], 'a window was made meanwhile')
  window.close()
  assert.deepEqual(app.seen.exits, [0], 'what floats beside the app doesn’t keep it')

  const empty = lastWindow()
  empty.open().destroy()
  empty.settleStartup()
  assert.deepEqual(empty.seen.exits, [0])
})

test('it stays without windows on macOS, and where it was told to', () => {
  for (const staying of [{ platform: 'darwin' as const }, { stayOpen: true }]) {
    const app = lastWindow(staying)
    app.settleStartup()
    app.open().close()
    assert.deepEqual(app.seen.exits, [])
  }
})

test('a quit waits for what must stop, side by side, and for nothing longer than its limit', async () => {
  const { shell, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const order: string[] = []
  const step = (name: string) => ({ name, run: () => void order.push(name) })
  const server = Promise.withResolvers<void>()
  installShutdown({
    life: shell.life,
    begin: () => order.push('begin'),
    plan: {
      before: [step('panes')],
      closers: [{ name: 'broken', run: () => assert.fail('no matter') }, step('account')],
      stops: [
        { name: 'server', run: () => server.promise },
        { name: 'driver', run: () => new Promise(() => {}), limitMs: 2_500 },
      ],
      lastStage: [step('lease')],
    },
    log: (line) => order.push(line),
    clock,
  })
  shell.life.quit()
  shell.life.quit()
  assert.deepEqual(order.splice(0), Array(2).fill(['panes', 'begin', 'broken: no matter', 'account']).flat())
  server.resolve()
  await clock.pass(2_499)
  assert.deepEqual([seen.exits, order], [[], []])
  await clock.pass(1)
  await settle()
  assert.deepEqual([seen.exits, order], [[0], ['panes', 'begin', 'broken: no matter', 'account', 'lease']])
})

test('what hangs without a limit of its own holds no quit for ever', async () => {
  const { shell, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const stops = [{ name: 'keyring', run: () => new Promise(() => {}) }]
  const plan = { before: [], closers: [], stops, lastStage: [] }
  installShutdown({ life: shell.life, begin() {}, plan, log: assert.fail, clock })
  shell.life.quit()
  await clock.pass(10_000)
  assert.deepEqual(seen.exits, [0])
})

test('the first signal asks to quit; the next of its kind is left to the system', () => {
  const { shell } = createMemoryShell()
  const signals = new EventEmitter()
  let asked = 0
  shell.life.on('quit', ({ hold }) => {
    asked += 1
    hold()
  })
  quitOnSignals(shell.life, signals)
  for (const signal of ['SIGHUP', 'SIGTERM', 'SIGINT']) signals.emit(signal)
  assert.deepEqual([asked, signals.eventNames()], [1, []])
})

test('coming forward takes the focused window, else the first, and wakes it when it is minimised', () => {
  const { shell } = createMemoryShell()
  assert.equal(activateExistingWindow([undefined]), false)
  const [gone, first, second] = [options, options, options].map(shell.windows.make)
  gone?.destroy()
  first?.focus()
  second?.set('minimised')
  assert.ok(activateExistingWindow([gone, second, first]))
  assert.deepEqual([first?.state().focused, second?.state().minimised], [true, true])
  first?.destroy()
  assert.ok(activateExistingWindow([gone, second, first]))
  assert.deepEqual([second?.state().focused, second?.state().minimised], [true, false])
})

test('a shortage doesn’t end the app, whatever met it; another error does', () => {
  const script = `
    const { outliveShortages } = await import(${JSON.stringify(new URL('shortages.ts', import.meta.url))})
    outliveShortages((line) => console.log(line))
    const short = (code) => Object.assign(new Error('short'), { code })
    setTimeout(() => { throw short('EMFILE') })
    setTimeout(() => { throw new Error('The place was not saved.', { cause: short('ENOSPC') }) })
    setTimeout(() => { throw new Error('broken') }, 20)`
  const { stdout, status } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' })
  assert.deepEqual([stdout, status], ['the app goes on: that was a shortage\n'.repeat(2), 1])
})
