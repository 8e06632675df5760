import assert from 'node:assert/strict'
import { test } from 'node:test'
import { desktopViewerUrl, sameDesktopViewerOrigin } from './viewer-address.ts'
import { desktopViewerPermissionAllowed } from './viewer-permissions.ts'
import { desktopWorkspaceUrl } from './workspace-address.ts'

test('a viewer shows a service’s page or one of this computer, and a refusal repeats nothing of the address', () => {
  const good = {
    'https://desk.example/vnc?token=secret': 'https://desk.example',
    'http://127.0.0.1:6080/vnc.html#password=secret': 'http://127.0.0.1:6080',
    'http://LOCALHOST/': 'http://localhost',
    'http://[::1]:6080/': 'http://[::1]:6080',
  }
  for (const [address, origin] of Object.entries(good)) {
    assert.equal(desktopViewerUrl(address).origin, origin)
    assert.ok(sameDesktopViewerOrigin(`${origin}/elsewhere`, origin))
  }
  const refused: [unknown, RegExp][] = [
    [undefined, /^A desktop viewer address is required$/],
    [' \n', /^A desktop viewer address is required$/],
    [`https://desk.example/${'a'.repeat(16_364)}`, /^The desktop viewer address is too long$/],
    ['secret', /^The desktop viewer address is invalid$/],
    ['http://desk.example/#secret', /HTTPS or the local VM address$/],
    ['http://127.0.0.1.desk.example/#secret', /HTTPS or the local VM address$/],
    ['data:text/html,secret', /HTTPS or the local VM address$/],
    ['javascript:secret', /HTTPS or the local VM address$/],
    ['https://ada:secret@desk.example/', /^Desktop viewer credentials must not use URL user info$/],
  ]
  for (const [address, message] of refused)
    assert.throws(
      () => desktopViewerUrl(address),
      (error: Error) => message.test(error.message) && !error.message.includes('secret'),
    )
  assert.ok(!sameDesktopViewerOrigin('https://desk.example:8443/', 'https://desk.example'))
  assert.ok(!sameDesktopViewerOrigin('javascript:void 0', 'null'))
})

test('five permissions are for the viewer’s own origin, all others for nobody', () => {
  const viewer = 'https://desk.example'
  const may = (name: unknown, from: unknown, to: unknown = viewer) => desktopViewerPermissionAllowed(name, from, to)
  for (const name of ['keyboardLock', 'pointerLock', 'clipboard-read', 'clipboard-sanitized-write', 'fullscreen']) {
    assert.ok(may(name, `${viewer}/vnc?token=1#a`))
    const others = [
      'http://desk.example/',
      'https://desk.example:8443/',
      'https://desk.example.evil.example/',
      'data:,x',
      '',
      null,
    ]
    for (const other of others) assert.ok(!may(name, other), `${name} ${other}`)
    assert.ok(!may(name, 'data:,x', 'about:blank'))
  }
  for (const name of ['media', 'notifications', 'display-capture', 'Fullscreen', '', undefined])
    assert.ok(!may(name, viewer), `${name}`)
})

test('a virtual machine’s page is told by its query whether it takes keys, and its password stays in the fragment', () => {
  const address = 'http://127.0.0.1:6080/vnc.html?a=1#autoconnect=true&view_only=false&password=s%20t'
  const watching = 'http://127.0.0.1:6080/vnc.html?a=1&view_only=true#autoconnect=true&password=s+t'
  assert.equal(desktopWorkspaceUrl(address).href, watching)
  const working = desktopWorkspaceUrl(watching, true).href
  assert.equal(working, watching.replace('view_only=true', 'view_only=false'))
  assert.equal(desktopWorkspaceUrl(working).href, watching)
  assert.equal(desktopWorkspaceUrl('https://localhost/#view_only=true').href, 'https://localhost/?view_only=true')
  assert.throws(
    () => desktopWorkspaceUrl('https://desk.example/'),
    /^Error: Local VM desktops must use a loopback address$/,
  )
})
