import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { createConnectionStore } from '../connection-store.ts'
import { createLinuxControl } from './linux-control.ts'
import { ownFolder } from './made-up-driver.ts'
import { createOptIn } from './opt-in.ts'

test('on a desktop that bots can’t be let onto, an earlier yes is forgotten, unless only a plugin is missing', async (t) => {
  const onWayland = { XDG_SESSION_TYPE: 'wayland', WAYLAND_DISPLAY: 'wayland-1' }
  const rows: [NodeJS.ProcessEnv, RegExp, boolean][] = [
    [{}, /needs an active Ubuntu Xorg desktop session/, false],
    [{ ...onWayland, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, /choose Ubuntu on Xorg/, false],
    [{ ...onWayland, XDG_CURRENT_DESKTOP: 'KDE' }, /such as Fedora, use a cloud desktop/, false],
    [
      { ...onWayland, XDG_CURRENT_DESKTOP: 'Hyprland', HYPRLAND_INSTANCE_SIGNATURE: 'a' },
      /install and enable cua-hyprland-plugin/,
      true,
    ],
  ]
  for (const [env, why, stays] of rows) {
    const folder = ownFolder(t)
    const path = (name: string) => join(folder, name)
    const optIn = createOptIn(path('cua-local-control.json'))
    optIn.turnOn()
    const store = createConnectionStore({ path: path('cua-connection.json'), log() {} })
    const needs = { resources: folder, packaged: true, t: (key: string) => key, log() {}, changed() {} }
    const control = createLinuxControl({ store, path, env, ...needs })
    const { enabled, status, message } = await control.enable()
    assert.deepEqual([enabled, status, optIn.read()], [false, 'unavailable', stays])
    assert.match(String(message), why)
    assert.equal(store.get()?.message, message)
  }
})
