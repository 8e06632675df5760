import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBadge } from './badge.ts'
import { createBus } from './bus.ts'
import { startOwnBus, until } from './own-bus.ts'
import { createProxyLookUp } from './proxy-lookup.ts'
import { createTheme } from './theme.ts'

const path = '/com/example/Echo'
const peer = { service: 'com.example.Echo', path, face: 'com.example.Echo' }
const echo = {
  [path]: {
    name: 'com.example.Echo',
    methods: {
      Say: { in: { text: 's' }, out: { text: 's' }, handler: ({ text }: { text: string }) => text },
      Hang: { handler: () => new Promise(() => {}) },
    },
    signals: { Said: { args: { text: 's' } } },
  },
}

test('calls and signals work again after the connection was lost', async (t) => {
  const own = await startOwnBus(t)
  const bus = own.connect()
  const heard: unknown[] = []
  const off = bus.hear(peer, 'Said', ([text]) => heard.push(text))
  let connections = 0
  let drop = () => {}
  bus.connected(({ connection }) => {
    connections += 1
    drop = () => connection.stream.destroy()
  })
  const service = await own.serve('com.example.Echo', echo)
  assert.deepEqual(await bus.call(peer, 'Say', 's', ['hello']), ['hello'])
  service.emit(path, 'Said', 'one')
  await until(() => heard.length === 1)

  drop()
  await assert.rejects(bus.call(peer, 'Hang'))
  assert.deepEqual(await bus.call(peer, 'Say', 's', ['again']), ['again'])
  assert.equal(connections, 2)
  service.emit(path, 'Said', 'two')
  await until(() => heard.length === 2)
  off()
  service.emit(path, 'Said', 'three')
  await bus.call(peer, 'Say', 's', ['after'])
  assert.deepEqual(heard, ['one', 'two'])
  await assert.rejects(bus.call(peer, 'Hang', '', [], 50), /50/)
})

test('on a bus with other users, nobody else speaks for a service or keeps the app busy', async (t) => {
  const own = await startOwnBus(t)
  const bus = createBus({ address: own.address, shared: true, log() {} })
  t.after(() => bus.close())
  const heard: unknown[] = []
  bus.hear(peer, 'Said', ([text]) => heard.push(text))
  let name = () => ''
  let connections = 0
  bus.connected((connection) => {
    connections += 1
    name = () => connection.name ?? ''
  })
  const service = await own.serve('com.example.Echo', echo)
  await bus.call(peer, 'Say', 's', ['x'])
  const { connection: stranger } = await own.serve('com.example.Stranger', {})
  const lie = { type: 4, path, interface: peer.face, member: 'Said', signature: 's', body: ['a lie'] }
  stranger.connection.message({ ...lie, serial: 1001 })
  stranger.connection.message({ ...lie, serial: 1002, destination: name() })
  await stranger.requestName('com.example.Sent', 0)
  service.emit(path, 'Said', 'the truth')
  await until(() => heard.includes('the truth'))
  assert.deepEqual(heard, ['the truth'])

  stranger.connection.message({ ...lie, serial: 1003, destination: name(), body: ['a lie'.repeat(20_000)] })
  await until(() => connections === 2)
  await bus.call(peer, 'Say', 's', ['x'])
  service.emit(path, 'Said', 'more')
  await until(() => heard.includes('more'))
})

test('no bus, a dead one and one that hangs all fail within the limit', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'bus-'))
  const silent = createServer(() => {}).listen(join(folder, 'silent'))
  t.after(() => {
    silent.close()
    rmSync(folder, { recursive: true })
  })
  for (const address of [undefined, `unix:path=${folder}/none`, `unix:path=${folder}/silent`]) {
    const [log, missing]: [string[], Set<string>] = [[], new Set()]
    const bus = createBus({ address, lacks: (service) => missing.add(service), log: (line) => log.push(line) })
    bus.hear(peer, 'Said', () => {})
    await assert.rejects(bus.call(peer, 'Say', 's', ['x'], 50))
    await assert.rejects(bus.call(peer, 'Say', 's', ['x'], 50))
    await bus.close()
    await assert.rejects(bus.call(peer, 'Say', 's', ['x'], 50))
    const hangs = address?.endsWith('silent')
    assert.deepEqual(
      [log.length, [...missing]],
      hangs ? [1, []] : [0, [peer.service]],
      `${address}: ${log.join(' | ')}`,
    )
  }
})

test('the desktop says by which proxy an address is reached', async (t) => {
  const own = await startOwnBus(t)
  await own.serve('org.freedesktop.portal.Desktop', {
    '/org/freedesktop/portal/desktop': {
      name: 'org.freedesktop.portal.ProxyResolver',
      methods: {
        Lookup: {
          in: { uri: 's' },
          out: { proxies: 'as' },
          handler: ({ uri }: { uri: string }) => [`http://for.${new URL(uri).host}:1`],
        },
      },
    },
  })
  assert.deepEqual(await createProxyLookUp(own.connect())('https://example.com/'), ['http://for.example.com:1'])
})

test('the theme follows the desktop, and the badge reaches the dock', async (t) => {
  const own = await startOwnBus(t)
  const gtk = join(own.folder, 'gtk-3.0')
  mkdirSync(gtk)
  writeFileSync(join(gtk, 'settings.ini'), '[Settings]\ngtk-theme-name = Arc-Dark\n')
  const config = { XDG_CONFIG_HOME: own.folder }
  for (const [env, told, dark] of [
    [{ GTK_THEME: 'Adwaita:dark' }, 'Adwaita', true],
    [config, 'Adwaita', false],
    [config, 'Greybird-dark', true],
    [config, undefined, true],
    [{ XDG_CONFIG_HOME: '/none' }, undefined, false],
  ] as const) {
    const bare = createTheme({ bus: own.connect(), env, themeName: async () => told })
    await bare.ready()
    assert.equal(bare.dark(), dark, `${JSON.stringify(env)} ${told}`)
  }

  let name = 'Greybird'
  let rename = () => {}
  const onThemeName = (changed: () => void) => {
    rename = changed
  }
  const live = createTheme({ bus: own.connect(), env: {}, themeName: async () => name, onThemeName })
  const told: boolean[] = []
  live.onUnseen((dark) => told.push(dark))
  await live.ready()
  for (name of ['Greybird', 'Greybird-dark', 'Greybird']) {
    rename()
    await new Promise(setImmediate)
  }
  assert.deepEqual([told, live.dark()], [[true, false], false])

  const settings = '/org/freedesktop/portal/desktop'
  const portal = await own.serve('org.freedesktop.portal.Desktop', {
    [settings]: {
      name: 'org.freedesktop.portal.Settings',
      methods: {
        Read: { in: { place: 's', name: 's' }, out: { value: 'v' }, handler: () => ['v', ['u', 1]] },
      },
      signals: { SettingChanged: { args: { place: 's', name: 's', value: 'v' } } },
    },
  })
  const theme = createTheme({ bus: own.connect(), env: {}, themeName: async () => 'Adwaita' })
  await theme.ready()
  assert.equal(theme.dark(), true)
  portal.emit(settings, 'SettingChanged', 'org.freedesktop.appearance', 'color-scheme', ['u', 2])
  await until(() => !theme.dark())

  const dock = own.connect()
  const counts: unknown[] = []
  const launcher = { service: '', path: '', face: 'com.canonical.Unity.LauncherEntry' }
  dock.hear(launcher, 'Update', ([app, looks]) => counts.push([app, looks]))
  await dock.taken('x')
  const badge = createBadge({ bus: own.connect(), entry: 'com.example.app' })
  badge.setBadge(0)
  badge.setBadge(3)
  await until(() => counts.length === 1)
  badge.setBadge(0)
  await until(() => counts.length === 2)
  const app = 'application://com.example.app.desktop'
  assert.deepEqual(counts, [
    [app, { count: 3, 'count-visible': true }],
    [app, { count: 0, 'count-visible': false }],
  ])
})
