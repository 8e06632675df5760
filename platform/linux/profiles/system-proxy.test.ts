import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { hearProxyChanges } from '../bus/proxy-changes.ts'
import { readSystemProxy } from './system-proxy.ts'

test('finds the proxy of the environment or the desktop, and whom it is not for', async (t) => {
  const gnome = (mode: string) => `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8', '*.lan']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'other'
org.gnome.system.proxy.https host 'proxy.corp'
org.gnome.system.proxy.https port 3128
`
  const corp = { kind: 'http', host: 'proxy.corp', port: 3128 }
  const folder = mkdtempSync(join(tmpdir(), 'proxy-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const kde = { XDG_CURRENT_DESKTOP: 'KDE', XDG_CONFIG_HOME: folder }
  /** These settings as they stand in KDE's file, between others of the same names. */
  const kio = (...lines: string[]) =>
    ['[Other]', 'ProxyType=0', '[Proxy Settings][$i]', ...lines, '[Last]', 'httpsProxy=', ''].join('\n')
  const manual = ['ProxyType=1', 'NoProxyFor=localhost,.lan', 'httpsProxy[$e]=http://proxy.corp 3128']
  const cases: [env: NodeJS.ProcessEnv, settings: string, host: string, expected: object | undefined][] = [
    [{ https_proxy: 'http://me:p%40ss@proxy.corp:3128' }, '', 'example.com', { ...corp, auth: 'me:p@ss' }],
    [{ HTTPS_PROXY: 'proxy.corp:3128', NO_PROXY: '.example.com, 10.0.0.0/8' }, '', 'a.example.com', undefined],
    [{ HTTPS_PROXY: 'proxy.corp:3128', NO_PROXY: 'example.com' }, '', 'badexample.com', corp],
    [{ ALL_PROXY: 'socks5://[::1]:9050' }, '', 'example.com', { kind: 'socks5', host: '::1', port: 9050 }],
    [{ https_proxy: 'ftp://nonsense' }, '', 'example.com', undefined],
    [{ XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, gnome('manual'), 'example.com', corp],
    [{ XDG_CURRENT_DESKTOP: 'GNOME' }, gnome('manual'), '10.1.2.3', undefined],
    [{ XDG_CURRENT_DESKTOP: 'GNOME' }, gnome('manual'), 'printer.lan', undefined],
    [{ XDG_CURRENT_DESKTOP: 'GNOME' }, gnome('none'), 'example.com', undefined],
    [{}, gnome('manual'), 'example.com', undefined],
    [kde, kio(...manual), 'example.com', corp],
    [kde, kio(...manual), 'printer.lan', undefined],
    [kde, kio(...manual, 'ReversedException=true'), 'printer.lan', corp],
    [kde, kio(...manual, 'ReversedException=true'), 'example.com', undefined],
    [kde, kio('ProxyType=0', 'httpsProxy=http://proxy.corp 3128'), 'example.com', undefined],
    [kde, '', 'example.com', undefined],
  ]
  for (const [env, settings, host, expected] of cases) {
    writeFileSync(join(folder, 'kioslaverc'), settings)
    const proxy = await readSystemProxy({ env, run: async () => settings, lookUp: assert.fail, log: () => {} })
    assert.deepEqual(proxy?.(host), expected, `${JSON.stringify(env)} ${host}`)
  }
  const desktop = { env: { XDG_CURRENT_DESKTOP: 'GNOME' }, lookUp: assert.fail, log: () => {} }
  const before = await readSystemProxy({ ...desktop, run: async () => gnome('manual') })
  const busy = await readSystemProxy({ ...desktop, before, run: () => Promise.reject(new Error('too late')) })
  assert.deepEqual(busy?.('example.com'), corp)
})

test('asks the desktop by which proxy a network’s own rules lead to each host, once for some minutes', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const asked: string[] = []
  const rules: Record<string, string[]> = {
    'https://example.com/': ['https://first.corp:443', 'http://proxy.corp:3128', 'direct://'],
    'https://intranet.corp/': ['direct://', 'http://proxy.corp:3128'],
    'https://[fd00::1]/': ['socks://proxy.corp:1080'],
  }
  const mode = "org.gnome.system.proxy mode 'auto'\n"
  const proxy = await readSystemProxy({
    env: { XDG_CURRENT_DESKTOP: 'GNOME' },
    run: async () => mode,
    async lookUp(url) {
      asked.push(url)
      return rules[url] ?? Promise.reject(new Error('no answer'))
    },
    log: assert.fail,
  })
  const way = async (host: string) => {
    const { kind, port } = (await proxy?.(host)) ?? {}
    return kind && `${kind} ${port}`
  }
  const hosts = ['example.com', 'intranet.corp', 'fd00::1', 'silent.corp']
  const ways = ['http 3128', undefined, 'socks5 1080', undefined]
  for (const _ of [1, 2]) assert.deepEqual(await Promise.all(hosts.map(way)), ways)
  assert.equal(asked.length, 4)
  t.mock.timers.tick(60_000)
  rules['https://silent.corp/'] = ['http://proxy.corp:8080']
  assert.equal(await way('silent.corp'), 'http 8080')
  assert.equal(await way('example.com'), 'http 3128')
  assert.equal(asked.length, 5, 'only who got no answer asks again so soon')
})

test('lists for the engine whom no proxy is for, but never this computer', async () => {
  const here = 'localhost, 127.0.0.1, 127.0.0.0/8, ::1, 0.0.0.0/0, .localhost, 0x7f.1, 127.*, *'
  const env = { https_proxy: 'proxy.corp:3128', no_proxy: `${here}, 10.0.0.0/8, fd00::1, *.LAN, intranet.corp` }
  const proxy = await readSystemProxy({ env, lookUp: assert.fail, log: () => {} })
  const names = ['lan', '*.lan', 'intranet.corp', '*.intranet.corp']
  assert.deepEqual(proxy?.exempt, ['10.0.0.0/8', 'fd00::1/128', ...names])
})

test('the desktop tells once that the person has changed its proxy, not letter by letter', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let changes = 0
  const hear = (_: object, signal: string, tell: (values: unknown[]) => void) => {
    if (signal !== 'Notify') return () => {}
    for (const place of ['/system/proxy/https/host', '/system/proxy/mode', '/system/locale/region'])
      tell([place, [''], ':1'])
    return () => {}
  }
  hearProxyChanges({ bus: { hear }, changed: () => changes++ })
  t.mock.timers.tick(60_000)
  assert.equal(changes, 1)
})
