import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Route } from './settings.ts'
import { createSettingsFile, type RoutesInUse } from './settings-file.ts'

const off = { on: false, since: null }
const name = 'desk.tail1.ts.net'

function open(saved?: unknown, inUse?: Partial<RoutesInUse>) {
  let now = 1_000_000_000_000
  let isFull = false
  const file: JsonFile = {
    read() {
      if (saved === undefined) throw new Error('no file')
      return saved
    },
    write(value) {
      if (isFull) throw new Error('no room')
      saved = structuredClone(value)
    },
  }
  const settings = createSettingsFile({
    file,
    remove() {
      saved = undefined
    },
    inUse: () => (inUse ? { devices: [], onTailnet: false, hasAddress: false, ...inUse } : assert.fail()),
    now: () => now,
    log: () => {},
  })
  return {
    ...{ settings, now },
    saved: () => saved,
    later: (ms: number) => {
      now += ms
    },
    fill: () => {
      isFull = true
    },
  }
}

test('a way in keeps since when it is on, and what went with it ends when it goes off', () => {
  const { settings, now, later, fill } = open()
  const tailscale = () => settings.read().routes.tailscale
  settings.turn('tailscale', true, { name, computers: true, forShare: true })
  later(5)
  settings.turn('tailscale', true, { forShare: false })
  assert.deepEqual(tailscale(), { on: true, since: now, name, computers: true })
  settings.turn('tailscale', false)
  assert.deepEqual(tailscale(), off)
  settings.turn('tailscale', true)
  assert.deepEqual(tailscale(), { on: true, since: now + 5, name: null })
  fill()
  assert.throws(() => settings.turn('tailscale', false), /no room/, 'the person must hear that it stays on')
  settings.turnAllOff()
  assert.equal(tailscale().on, false, 'a full disk keeps nothing open that the person closed')
})

test('whatever can’t be read is off', () => {
  const on = { on: true, since: 5 }
  const routes = {
    wifi: { on: 'yes', since: 5 },
    relay: { ...on, since: 0.5, name, more: 1 },
    tailscale: { ...on, name: 'desk.example.com', computers: 'yes', forShare: true },
  }
  const { settings } = open({ version: 2, keepAwake: 1, routes, notices: ['relay', 'wifi', 'relay', 7] })
  assert.deepEqual(settings.read(), {
    ...{ version: 2, keepAwake: false, notices: ['relay'] },
    routes: {
      ...{ wifi: off, relay: { on: true, since: null } },
      ...{ tailscale: { ...on, name: null, forShare: true }, https: off },
    },
  })
  for (const saved of [undefined, null, 'text', [1]])
    assert.ok(Object.values(open(saved).settings.read().routes).every(({ on }) => !on))
})

test('an update leaves on what a phone of the last weeks can have used, and says so once', () => {
  const month = 30 * 86_400_000
  const { now } = open()
  const recent = { lastSeenAt: now - month }
  const cases: [inUse: Partial<RoutesInUse>, kept: Route[]][] = [
    [{ onTailnet: true, hasAddress: true }, []],
    [{ devices: [{ lastSeenAt: now - month - 1 }], onTailnet: true, hasAddress: true }, []],
    [{ devices: [{ ...recent, e2eAt: 5 }], hasAddress: true }, ['wifi', 'relay', 'https']],
    [{ devices: [recent], onTailnet: true }, ['wifi', 'tailscale']],
    [{ devices: [{ ...recent, e2eAt: 5, routes: 'local' }], hasAddress: true }, ['wifi']],
  ]
  for (const [inUse, kept] of cases) {
    const { settings, saved, later } = open({ enabled: true, keepAwake: true }, inUse)
    const { notices, keepAwake, routes } = settings.read()
    assert.deepEqual([notices, keepAwake], [kept, true])
    for (const [route, { on, since }] of Object.entries(routes))
      assert.deepEqual([on, since], kept.includes(route as Route) ? [true, now] : [false, null], route)
    later(5)
    assert.deepEqual(settings.read(), saved())
  }
  assert.deepEqual(open({ enabled: 'yes', keepAwake: true }).settings.read().notices, [])
})
