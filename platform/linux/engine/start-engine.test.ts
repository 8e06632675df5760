import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { createEngine } from './start-engine.ts'
import { endVainWait } from './vain-wait.ts'

test('an engine that can’t run here says what it misses, its socket is out of reach of sandboxed programs, it opens no port, and it reads names in any script', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  process.env.XDG_RUNTIME_DIR = folder
  process.env.LANG = 'xx_XX.UTF-8' // Not installed: the engine would find no file whose name has an umlaut.
  const tooLong = join(folder, 'n'.repeat(60))
  mkdirSync(tooLong)
  const program = join(folder, 'chromium')
  const says = [
    '[1:1:ERROR:content/host.cc:130] No sandbox! Install "sandbox". Or live dangerously.',
    '[1:ERROR:third_party/crashpad/util.cc:63] no folder',
    '[1:1:ERROR:dbus/bus.cc:406] Failed to connect to the bus: none',
  ]
  const script = [
    '#!/bin/sh',
    `echo "$TMPDIR $(locale charmap) $(printf '%s\\n' "$@" | grep port=)" >>'${folder}/told'`,
    `echo '${says.join('\n')}' >&2`,
    'exit 1',
  ]
  writeFileSync(program, script.join('\n'), { mode: 0o755 })
  t.mock.timers.enable({ apis: ['setTimeout'] })
  for (const own of [folder, tooLong]) {
    const engine = createEngine({ folder: own, program, switches: new Map(), log() {} })
    engine.onDown(() => setImmediate(() => t.mock.timers.tick(5000)))
    const off = new Promise((told) => engine.onOff(told))
    const reason = 'The browser engine keeps ending (code 1). No sandbox! Install "sandbox".'
    await assert.rejects(
      engine.start(async () => []),
      { message: reason },
    )
    assert.equal(await off, reason)
    await new Promise(setImmediate) // The last start’s tick needs the clock.
  }
  const told = readFileSync(join(folder, 'told'), 'utf8').trim().split('\n')
  // A port that the person's own flags name opens the pages to every program on this computer.
  const rest = 'UTF-8 --remote-debugging-port='
  assert.deepEqual([...new Set(told)], [`${join(folder, 'Socket')} ${rest}`, `${folder} ${rest}`])
})

test('a screen that lets nobody in ends the search for the engine’s windows, and not the app', async (t) => {
  const screen = createServer((client) => client.end(Buffer.from([0, 4, 11, 0, 0, 0, 1, 0, ...Buffer.from('Nope')])))
  t.after(() => screen.close())
  await once(screen.listen(0, '127.0.0.1'), 'listening')
  const thread = new Worker(new URL('./window-catcher.js', import.meta.url), {
    workerData: new Int32Array(1),
    env: { DISPLAY: `127.0.0.1:${(screen.address() as AddressInfo).port - 6000}` },
  })
  assert.deepEqual(await once(thread, 'exit'), [0])
})

test('an engine that waits for a program of the desktop that hangs makes way for one that needn’t', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const script = `#!/bin/sh\necho "$ACCESSIBILITY_ENABLED $DBUS_SESSION_BUS_ADDRESS" >>"$0-told"\nexec sleep 60`
  process.env.DBUS_SESSION_BUS_ADDRESS = 'the bus'
  const startsWhere = async (busHangs: boolean) => {
    const program = join(folder, `chromium-${busHangs}`)
    writeFileSync(program, script, { mode: 0o755 })
    const engine = createEngine({ folder: `${program}-folder`, program, switches: new Map(), log() {} })
    const hangs = () => Promise.reject(new Error('no reply'))
    const answers = (member: string) => (member === 'Get' ? new Promise<never>(() => {}) : Promise.resolve([]))
    endVainWait({ engine, bus: { call: (_, member) => (busHangs && member !== 'Get' ? hangs() : answers(member)) } })
    engine.start(async () => []).catch(() => {})
    const told = () => (existsSync(`${program}-told`) ? readFileSync(`${program}-told`, 'utf8') : '')
    while (told().split('\n').length < 3) await sleep(50)
    const stopped = engine.stop()
    process.kill(-(engine.pid() ?? 0), 'SIGKILL')
    await stopped
    return told()
  }
  const starts = await Promise.all([false, true].map(startsWhere))
  assert.deepEqual(starts, ['1 the bus\n0 the bus\n', '1 the bus\n disabled:\n'])
})
