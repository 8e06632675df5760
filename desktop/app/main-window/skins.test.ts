import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { installSkins, SKIN_CHROME, skinChrome, skinIsLight } from './skins.ts'

test('a skin is light or dark by its page, and one that nobody knows is the default', () => {
  const light = Object.keys(SKIN_CHROME).filter(skinIsLight)
  assert.deepEqual(light, ['atelier', 'lagoon', 'linen', 'daylight', 'meadow', 'pop'])
  assert.deepEqual([skinIsLight('constructor'), skinChrome('toString').page], [false, '#121212'])
})

test('what is native around a page follows its skin', async () => {
  const { shell, inside, seen, openPage } = createMemoryShell()
  const [main, other, rail] = [
    await openPage('https://a.example/'),
    await openPage('https://b.example/'),
    await openPage('https://c.example/'),
  ]
  const worn: string[] = []
  installSkins({
    hub: shell.hub,
    windows: shell.windows,
    mainWindow: () => shell.windows.holding(main),
    isRail: (page) => page === rail,
    wearInTalk(skin) {
      worn.push(`talk ${skin}`)
      throw new Error('no talk')
    },
    wearInRail: (skin) => void worn.push(`rail ${skin}`),
    log() {},
  })
  const colour = (page: typeof main) => {
    const window = shell.windows.holding(page)
    return window && seen.look(window).colour
  }
  const wear = (page: typeof main, skin: unknown) => inside(page).call('desktop:skin', skin)

  assert.deepEqual([await wear(main, 'graphite'), colour(main)], [true, '#111214'])
  assert.deepEqual(worn.splice(0), ['talk graphite', 'rail graphite'])
  assert.deepEqual([await wear(other, 'linen'), colour(other), colour(main)], [true, '#eceff3', '#111214'])
  assert.deepEqual(worn.splice(0), ['talk linen'])
  assert.deepEqual(
    [await wear(rail, 'linen'), await wear(main, 'constructor'), await wear(main, 7)],
    [true, false, false],
  )
  assert.deepEqual([worn, colour(rail), colour(main)], [[], undefined, '#111214'])
})
