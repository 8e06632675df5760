import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hearProxyChanges } from '../bus/proxy-changes.ts'
import { readSystemProxy } from './system-proxy.ts'

test('finds the proxy of the environment or the desktop, and whom it is not for', async () => {
  const gnome = (mode: string) => `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8', '*.lan']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'other'
org.gnome.system.proxy.https host 'proxy.corp'
org.gnome.system.proxy.https port 3128
`
  const corp = { kind: 'http', host: 'proxy.corp', port: 3128 }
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
  ]
  for (const [env, settings, host, expected] of cases) {
    const proxy = await readSystemProxy({ env, run: async () => settings, log: () => {} })
    assert.deepEqual(proxy?.(host), expected, `${JSON.stringify(env)} ${host}`)
  }
  const desktop = { env: { XDG_CURRENT_DESKTOP: 'GNOME' }, log: () => {} }
  const before = await readSystemProxy({ ...desktop, run: async () => gnome('manual') })
  const busy = await readSystemProxy({ ...desktop, before, run: () => Promise.reject(new Error('too late')) })
  assert.deepEqual(busy?.('example.com'), corp)
})

test('lists for the engine whom no proxy is for, but never this computer', async () => {
  const here = 'localhost, 127.0.0.1, 127.0.0.0/8, ::1, 0.0.0.0/0, .localhost, 0x7f.1, 127.*, *'
  const env = { https_proxy: 'proxy.corp:3128', no_proxy: `${here}, 10.0.0.0/8, fd00::1, *.LAN, intranet.corp` }
  const proxy = await readSystemProxy({ env, log: () => {} })
  const names = ['lan', '*.lan', 'intranet.corp', '*.intranet.corp']
  assert.deepEqual(proxy?.exempt, ['10.0.0.0/8', 'fd00::1/128', ...names])
})

test('the desktop tells once that the person has changed its proxy, not letter by letter', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let changes = 0
  const hear = (_: object, __: string, tell: (values: unknown[]) => void) => {
    for (const place of ['/system/proxy/https/host', '/system/proxy/mode', '/system/locale/region'])
      tell([place, [''], ':1'])
    return () => {}
  }
  hearProxyChanges({ bus: { hear }, changed: () => changes++ })
  t.mock.timers.tick(60_000)
  assert.equal(changes, 1)
})
