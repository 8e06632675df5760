import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createForegroundWatcher } from './foreground-watcher.ts'

/** Writes what it is sent, as the system's helper would, and ends on "end". */
const HELPER = `process.on('message', (text) => (text === 'end' ? process.exit() : process.stdout.write(text)))`

function watched(t: TestContext, platform: NodeJS.Platform = 'win32') {
  const clock = createMadeUpClock()
  const helpers: ChildProcess[] = []
  const log: string[] = []
  const watcher = createForegroundWatcher({
    platform,
    spawn(_program, _args, { stdio }) {
      const streams = Array.isArray(stdio) ? stdio : []
      const helper = spawn(process.execPath, ['-e', HELPER], { stdio: [...streams, 'ipc'] })
      helpers.push(helper)
      return helper
    },
    parentPid: 4711,
    clock,
    log: (line) => log.push(line),
  })
  t.after(watcher.stop)
  const now = () => helpers.at(-1) as ChildProcess
  async function say(text: string) {
    now().send(text)
    await once(now().stdout as NodeJS.ReadableStream, 'data')
  }
  async function end() {
    const ended = once(now(), 'exit')
    now().send('end')
    await ended
  }
  return { watcher, clock, helpers, log, say, end }
}

test('the latest line says what is in front, until it is old or the helper ends', async (t) => {
  const { watcher, clock, helpers, say, end } = watched(t)
  watcher.start()
  watcher.start()
  assert.equal(helpers.length, 1)
  assert.equal(watcher.category(), undefined)
  await say('OUTL')
  assert.equal(watcher.category(), undefined)
  await say('OOK\r\n"Co')
  assert.equal(watcher.category(), 'email')
  await say('de"\n')
  assert.equal(watcher.category(), 'codigo')
  await say('\n')
  assert.equal(watcher.category(), 'outro')
  await clock.pass(46_000)
  assert.equal(watcher.category(), undefined)
  await say(`${'x'.repeat(9_000)}\nSlack\n`)
  assert.equal(watcher.category(), 'chat')
  await end()
  assert.equal(watcher.category(), undefined)
})

test('a helper that ends comes back later each time, and none after a stop', async (t) => {
  const { watcher, clock, helpers, log, say, end } = watched(t)
  watcher.start()
  await end()
  await clock.pass(1_999)
  assert.equal(helpers.length, 1)
  await clock.pass(1)
  await end()
  assert.deepEqual(clock.waits(), [4_000])
  await clock.pass(4_000)
  await clock.pass(60_000)
  await end()
  assert.deepEqual(clock.waits(), [2_000], 'it ran long enough')
  assert.equal(log.at(-1), 'routine observation: foreground helper stopped; trying again in 2s')
  watcher.stop()
  assert.deepEqual(clock.waits(), [])

  watcher.start()
  await say('Slack\n')
  const ended = once(helpers.at(-1) as ChildProcess, 'exit')
  watcher.stop()
  await ended
  assert.deepEqual([watcher.category(), clock.waits(), helpers.length], [undefined, [], 4])
})

test('each system has its own helper, and Linux none', (t) => {
  const commands = (['win32', 'darwin', 'linux'] as const).map((platform) => {
    const started: (readonly string[])[] = []
    const watcher = createForegroundWatcher({
      platform,
      spawn(program, args) {
        started.push([program, ...args])
        throw new Error('not here')
      },
      parentPid: 4711,
      clock: createMadeUpClock(),
      log() {},
    })
    t.after(watcher.stop)
    watcher.start()
    assert.equal(watcher.supported(), started.length === 1)
    return started[0]
  })
  const [windows, mac, linux] = commands
  assert.equal(windows?.[0], 'powershell.exe')
  assert.match(Buffer.from(windows?.at(-1) ?? '', 'base64').toString('utf16le'), /parent = 4711\n/)
  assert.deepEqual(mac?.slice(0, 2), ['/usr/bin/osascript', '-e'])
  assert.equal(linux, undefined)
})
