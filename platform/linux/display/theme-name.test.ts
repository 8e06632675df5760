import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startScreen, until } from './test-screen.ts'
import { readThemeName, watchThemeName } from './theme-name.ts'

test('the theme’s name is read among the settings that the desktop tells its programs', async () => {
  const { display, stop } = await startScreen()
  const { X, root, atom } = display
  assert.equal(await readThemeName(display), undefined)

  const text = (name: string, value: string) => {
    const padded = (part: string) => Buffer.from(part.padEnd(Math.ceil(part.length / 4) * 4, '\0'))
    const head = Buffer.from([1, 0, name.length, 0])
    return Buffer.concat([head, padded(name), Buffer.from([9, 0, 0, 0, value.length, 0, 0, 0]), padded(value)])
  }
  const settings = [text('Net/IconThemeName', 'Tango'), text('Net/ThemeName', 'Greybird-dark')]
  const owner = X.AllocID()
  X.CreateWindow(owner, root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  const property = await atom('_XSETTINGS_SETTINGS')
  const all = Buffer.concat([Buffer.from([0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0]), ...settings])
  X.ChangeProperty(0, owner, property, property, 8, all)
  X.SetSelectionOwner(owner, await atom('_XSETTINGS_S0'), 0)
  assert.equal(await readThemeName(display), 'Greybird-dark')

  let changes = 0
  await watchThemeName(display, () => {
    changes += 1
  })
  X.ChangeProperty(0, owner, property, property, 8, all)
  await until(
    () => changes,
    (all) => all === 1,
  )
  await stop()
})
