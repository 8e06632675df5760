import assert from 'node:assert/strict'
import { test } from 'node:test'
import { desktopCapabilities } from './capabilities.ts'
import { driverBlocked } from './driver-connection.ts'

const reachable = { mode: 'embedded', socketPath: '/s', mcpCommand: 'driver', mcpArgs: ['mcp'], mcpEnv: {} }
const x11 = {
  mode: 'linux-x11-supervised',
  schemaVersion: 1,
  platform: 'linux',
  enabled: true,
  status: 'ready',
  session: 'x11',
  driver: { path: '/opt/driver', version: 2 },
}

test('a remote page learns the platform and nothing of this computer; an own Cloud may also dictate', () => {
  const options = { platform: 'linux', env: { DISPLAY: ':0' }, homeDir: '/home/me', localConnection: x11 }
  const own = desktopCapabilities(options)
  const remote = desktopCapabilities({ ...options, remote: true })
  const cloud = desktopCapabilities({ ...options, remote: true, ownCloud: true })
  assert.deepEqual(own.screenPreview, { available: true, interaction: 'direct' })
  assert.deepEqual([own.localComputer.status, own.localComputer.support], ['ready', 'limited'])
  assert.deepEqual(own.localComputer, { ...own.localComputer, driverPath: '/opt/driver' })
  assert.ok(!('driverVersion' in own.localComputer), 'only texts are told')
  assert.deepEqual([remote.host.platform, remote.host.homeDir], ['linux', ''])
  assert.deepEqual(remote.screenPreview, { available: false, interaction: 'none', reasonCode: 'remote-server' })
  assert.ok(!JSON.stringify(remote).includes('/opt/driver'))
  assert.deepEqual(cloud, { ...remote, dictation: own.dictation })
  assert.deepEqual(desktopCapabilities({ ...options, ownCloud: true }), own)
})

test('the session is Wayland’s wherever Wayland is there', () => {
  const cases: [NodeJS.ProcessEnv, string, string][] = [
    [{ XDG_SESSION_TYPE: 'x11', WAYLAND_DISPLAY: 'wayland-0' }, 'wayland', 'portal-picker'],
    [{ XDG_SESSION_TYPE: 'XORG' }, 'x11', 'direct'],
    [{ DISPLAY: ':0' }, 'x11', 'direct'],
    [{}, 'headless', 'none'],
  ]
  for (const [env, session, interaction] of cases) {
    const { host, screenPreview } = desktopCapabilities({ platform: 'linux', env })
    assert.deepEqual([host.session, screenPreview.interaction], [session, interaction])
  }
})

test('the driver counts as ready only where it really runs, and says why where it doesn’t', () => {
  const ready = (platform: string, localConnection: object) =>
    desktopCapabilities({ platform, env: {}, localConnection }).localComputer.available
  assert.deepEqual(
    [ready('darwin', reachable), ready('win32', reachable), ready('linux', reachable)],
    [true, true, false],
  )
  assert.deepEqual(
    [ready('darwin', { ...reachable, mode: 'standalone' }), ready('win32', { ...reachable, mode: 'standalone' })],
    [true, false],
  )
  for (const broken of [{ status: 'starting' }, { mcpArgs: ['serve'] }, { mcpEnv: { a: 1 } }, { socketPath: '' }])
    assert.ok(!ready('darwin', { ...reachable, ...broken }))
  assert.ok(!ready('linux', { ...x11, session: 'wayland' }))

  const why = (platform: string, localConnection: object) => {
    const { reasonCode, message } = desktopCapabilities({ platform, env: {}, localConnection }).localComputer as never
    return [reasonCode, message]
  }
  const unavailable = (reason: string) => ({ mode: 'unavailable', reason })
  assert.deepEqual(why('darwin', unavailable(' os error 5 ')), ['cua-driver-blocked', 'os error 5'])
  assert.deepEqual(why('darwin', unavailable('x'.repeat(2_001))), ['cua-driver-unavailable', undefined])
  assert.deepEqual(why('linux', { ...unavailable('x'), message: '', reasonCode: 'own' }), ['own', ''])
  assert.deepEqual([driverBlocked('os error 50'), driverBlocked('Access is denied.')], [false, true])
})

test('the window’s buttons are the page’s only where the system draws none', () => {
  const chrome = (platform: string, frame: boolean) => desktopCapabilities({ platform, env: {}, frame }).windowChrome
  assert.deepEqual(
    [chrome('darwin', true), chrome('win32', true), chrome('win32', false), chrome('linux', true), chrome('aix', true)],
    ['mac-inset', 'win-caption', 'native', 'native', 'native'],
  )
})
