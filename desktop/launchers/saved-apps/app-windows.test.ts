import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { nextTurn, until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createSavedAppWindows } from './app-windows.ts'
import { createWindowSizes, openingSize } from './window-sizes.ts'

const HERE = 'http://127.0.0.1:8799'
const CLOUD = 'https://my.cloud.example'
const id = 'la_AbCdEfGhIjKlMnOp'

function start(t: TestContext) {
  const { shell, seen, inside } = createMemoryShell()
  const folder = mkdtempSync(join(tmpdir(), 'app-windows-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'app-windows.json')
  const clock = createMadeUpClock()
  const outside: string[] = []
  const log: string[] = []
  const sizes = createWindowSizes({ file: jsonFile(file), log: (line) => log.push(line) })
  const launcher = { entry: 'notes', windowClass: 'Notes' }
  const apps = createSavedAppWindows({
    windows: shell.windows,
    bridge: { script: '' },
    icon: shell.pictures.read(new Uint8Array()),
    colour: () => '#111111',
    sizes,
    made() {},
    launcherOf: async (asked) => (asked === id ? launcher : undefined),
    openOutside: (url) => outside.push(url),
    clock,
    log: (line) => log.push(line),
  })
  return { apps, clock, sizes, outside, log, inside, file, look: seen.look, launcher, all: shell.windows.all }
}

test('each app has one window for each server, which opens as large as the last one was', async (t) => {
  const { apps, clock, file, look, launcher, all } = start(t)
  const window = apps.open(HERE, id)
  assert.ok(window && !window.state().visible)
  await until('the window', () => window.state().visible)
  assert.deepEqual(look(window).launcher, launcher)
  window.set('minimised')
  await nextTurn()
  assert.equal(apps.open(HERE, id), window)
  assert.deepEqual([window.state().minimised, window.state().focused], [false, true])
  apps.open(CLOUD, id)
  assert.equal(all().length, 2)
  for (const [origin, asked] of [
    [HERE, 'la_short'],
    [`${HERE}/`, id],
    ['file://', id],
    [undefined, id],
  ])
    assert.equal(apps.open(origin, asked), undefined)

  window.place({ width: 820, height: 640 })
  window.place({ width: 821 })
  await clock.pass(300)
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { [id]: { width: 821, height: 640 } })
  window.set('maximised')
  window.close()
  const { width, height } = apps.open(HERE, id)?.box() ?? {}
  assert.deepEqual([width, height], [821, 640])
})

test('an app whose page has ended is there again by itself, and at once when the person wants it', async (t) => {
  const { apps, clock, inside } = start(t)
  const page = apps.open(HERE, id)?.page
  assert.ok(page)
  await until('the page', () => !page.loading())
  inside(page).crash()
  await clock.pass(0)
  assert.ok(page.loading())
  await until('the page once more', () => !page.loading())
  // The next time, it may die of what it shows.
  inside(page).crash()
  await clock.pass(0)
  assert.equal(page.loading(), false)
  apps.open(HERE, id)
  assert.ok(page.loading())
})

test('an app’s page stays in its window: the web opens in the browser, and no frame shows a page of the person’s', async (t) => {
  setLocalOrigin(HERE)
  t.after(() => setLocalOrigin(undefined))
  const { apps, outside, inside } = start(t)
  const page = apps.open(CLOUD, id)?.page
  assert.ok(page)
  const own = `${CLOUD}/local-app?id=${id}`
  await until('the page', () => page.url() === own)
  for (const away of ['https://web.example/a', `${CLOUD}/settings`, 'file:///etc/passwd', own]) {
    await inside(page).follow(away)
    assert.equal(page.url(), own)
  }
  for (const wanted of ['HTTPS://web.example/b', 'file:///etc/passwd'])
    assert.equal(await inside(page).open(wanted), undefined)
  assert.deepEqual(outside, ['https://web.example/a', 'HTTPS://web.example/b'])

  const frame = inside(page).addFrame('https://video.example/')
  for (const address of [`${CLOUD}/api/bots`, `${HERE}/`]) await frame.follow(address)
  assert.equal(frame.frame.url(), 'https://video.example/')
  await frame.follow('https://other.example/')
  assert.equal(frame.frame.url(), 'https://other.example/')
})

test('a remembered size fits the screens that are there, and a hundred apps have one', (t) => {
  const laptop = { width: 1440, height: 900 }
  const cases = [
    [undefined, [laptop], 1100, 760],
    [undefined, [{ width: 800, height: 600 }], 800, 600],
    [{ width: 900.4, height: 500 }, [laptop], 900, 500],
    [{ width: 5000, height: 10 }, [laptop, { width: 2560, height: 1400 }], 2560, 360],
    [undefined, [], 1100, 760],
  ] as const
  for (const [saved, areas, width, height] of cases) assert.deepEqual(openingSize(saved, areas), { width, height })

  const { sizes } = start(t)
  const nth = (count: number) => `la_${String(count).padStart(16, '0')}`
  for (let count = 0; count <= 100; count += 1) sizes.set(nth(count), { width: 500 + count, height: 400 })
  assert.deepEqual([sizes.get(nth(0)), sizes.get(nth(1))?.width, sizes.get(nth(100))?.width], [undefined, 501, 600])
})
