import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createLinuxLoginEntry } from '../../app/native/login-entry-linux.ts'
import { createMacLoginEntry } from '../../app/native/login-entry-macos.ts'
import { createWindowsLoginEntry } from '../../app/native/login-entry-windows.ts'
import { createLoginItem } from '../../app/native/login-item.ts'
import { createMadeUpSystemLogin } from '../../app/native/made-up-system-login.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createAlwaysOnHome } from './always-on-home.ts'
import { createAwakeHold } from './awake-hold.ts'

const SYSTEMS = ['linux', 'darwin', 'win32'] as const

/** A computer on which the app can be started anew. */
function computer(t: TestContext, platform: (typeof SYSTEMS)[number] = 'linux') {
  const folder = mkdtempSync(join(tmpdir(), 'always-on-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const { system: list } = createMadeUpSystemLogin()
  const marks = jsonFile(join(folder, 'open-at-login.json'))
  const path = join(folder, 'always-on-home.json')
  const clock = createMadeUpClock()
  const log: string[] = []
  const facts = { lending: false }

  function start() {
    const entries = {
      linux: () => createLinuxLoginEntry({ home: folder, args: [], env: {} }),
      darwin: () => createMacLoginEntry({ system: list, file: marks }),
      win32: () => createWindowsLoginEntry({ system: list, file: marks, args: [] }),
    }
    const { shell, system, seen } = createMemoryShell()
    const item = createLoginItem({ packaged: true, entry: entries[platform]() })
    const home = createAlwaysOnHome({
      file: jsonFile(path),
      loginItem: item,
      power: shell.power,
      hold: createAwakeHold({ owner: 'home', keepAwake: shell.power.keepAwake, log: (line) => log.push(line) }),
      isLending: () => facts.lending,
      updates: () => 'none',
      platform,
      clock,
      log: (line) => log.push(line),
    })
    const lend = (on: boolean) => {
      facts.lending = on
      item.follow(on)
    }
    return { home, item, lend, system, holds: () => seen.awake.length }
  }
  return { start, path, clock, log, saved: () => JSON.parse(readFileSync(path, 'utf8')) }
}
type App = ReturnType<ReturnType<typeof computer>['start']>

test('switched off, the always-on home takes back what it added to the start at login, and nothing of anybody else’s', async (t) => {
  /** What happens before it is on and while it is, and whether the app still starts at login after it: and once nothing is lent. */
  const stories: Record<string, { before?(app: App): void; meanwhile?(app: App): void; after: [boolean, boolean] }> = {
    'nobody else wants it': { after: [false, false] },
    'the person had it': { before: ({ item }) => item.choose(true), after: [true, true] },
    'the person chose it since': { meanwhile: ({ item }) => item.choose(true), after: [true, true] },
    'the person turned it off since': { meanwhile: ({ item }) => item.choose(false), after: [false, false] },
    'lending came first': { before: ({ lend }) => lend(true), after: [true, false] },
    'lending came later': { meanwhile: ({ lend }) => lend(true), after: [true, false] },
    'lending ended since': {
      before: ({ lend }) => lend(true),
      meanwhile({ lend, item }) {
        lend(false)
        assert.equal(item.starts(), true)
      },
      after: [false, false],
    },
  }
  for (const platform of SYSTEMS)
    for (const [story, { before, meanwhile, after }] of Object.entries(stories)) {
      const { start } = computer(t, platform)
      const first = start()
      before?.(first)
      assert.equal((await first.home.set(true)).openAtLogin, true)
      meanwhile?.(first)
      // The switch outlives the launch that turned it on.
      const { home, item, lend } = start()
      assert.equal(home.on(), true)
      await home.set(false)
      const atOff = item.starts()
      lend(false)
      assert.deepEqual([atOff, item.starts()], after, `${platform}: ${story}`)
    }
})

test('it stays awake on mains power from its start until its end, and again at the next launch', async (t) => {
  const { start, clock, log, saved } = computer(t)
  const { home, system, holds } = start()
  assert.deepEqual([(await home.set(true)).awake, holds()], ['holding', 1])
  await home.set(true)
  assert.deepEqual([holds(), saved()], [1, { v: 1, on: true, addedLogin: true }])
  await home.start()
  system.power('battery')
  assert.deepEqual([home.state().awake, holds()], ['battery', 0])
  system.power('mains')
  assert.equal(holds(), 1)
  system.loseHolds({ refusing: true })
  await settle()
  system.grantHolds()
  await clock.pass(60_000)
  assert.equal(holds(), 1, 'what no event tells is seen within a minute')
  home.stop()
  system.power('mains')
  await clock.pass(600_000)
  assert.equal(holds(), 0)

  const next = start()
  assert.equal(next.holds(), 0)
  await next.home.start()
  assert.equal(next.holds(), 1)
  await next.home.set(false)
  assert.deepEqual([next.holds(), saved()], [0, { v: 1, on: false, addedLogin: false }])
  assert.equal(log.at(-1), 'always-on home: released the awake hold (off)')
})

test('a choice that a full disk didn’t take is saved as soon as there is room', async (t) => {
  const { start, path, clock, saved } = computer(t)
  const { home, item } = start()
  await home.start()
  await home.set(true)
  rmSync(path)
  mkdirSync(join(path, 'full'), { recursive: true })
  assert.equal((await home.set(false)).on, false)
  rmSync(path, { recursive: true })
  await clock.pass(60_000)
  assert.deepEqual([saved().on, item.starts()], [false, false])
})

test('a damaged file means off, and a system that refuses the start at login doesn’t undo the choice', async (t) => {
  const { start, path, log } = computer(t)
  for (const text of ['{not json', '{"v":2,"on":true}', '{"v":1,"on":"yes","addedLogin":true}']) {
    writeFileSync(path, text)
    assert.equal(start().home.on(), false)
  }
  const { home, item } = start()
  item.homeAdd = () => {
    throw new Error('no')
  }
  const { on, openAtLogin } = await home.set(true)
  assert.deepEqual([on, openAtLogin, start().home.on()], [true, false, true])
  assert.ok(log.includes('always-on home: login item (add): no'))
})
