import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { createDoubtedPlace } from './doubted-place.ts'

const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' } as const

/** Two runs of the app on the server's page; answers after each whether the next start would open it again. */
async function opensAgain(happens: (run: Awaited<ReturnType<typeof open>>) => unknown) {
  let stored: unknown
  const file = {
    read: () => stored,
    write(value: unknown) {
      stored = value
    },
  }
  const answers = []
  for (const _ of ['first', 'second']) {
    await happens(await open(file))
    await settle()
    answers.push(!(await createDoubtedPlace({ ...places(), file, forget() {}, log: () => {} }).avoid()))
  }
  return answers
}

function places(why?: 'changed') {
  let activeId = 'office'
  const stayHere = () => {
    activeId = 'local'
  }
  return { places: { current: () => ({ environments: [office], activeId }), stayHere }, stranger: async () => why }
}

async function open(file: JsonFile, forget = () => {}) {
  const { shell, inside, openPage } = createMemoryShell()
  const page = await openPage('about:blank')
  const window = shell.windows.holding(page)
  assert.ok(window)
  const clock = createMadeUpClock()
  const { avoid, watch, quit } = createDoubtedPlace({ ...places(), file, forget, clock, log: () => {} })
  await avoid()
  watch(window)
  await page.load('https://office.example/')
  return { window, page: inside(page), quit, clock }
}

test('a start opens the server of the last one again, unless its page hung or has ended two starts', async () => {
  const cases: [what: string, opens: boolean[], Parameters<typeof opensAgain>[0]][] = [
    ['the app is killed while the page loads', [true, false], () => {}],
    ['the page takes the window along', [true, false], ({ window }) => window.destroy()],
    ['the person quits at once', [true, true], ({ quit, window }) => quit().then(window.destroy)],
    ['the app is killed later', [true, true], ({ clock }) => clock.pass(3_000)],
    ['the page hangs later', [false, false], ({ clock, page }) => clock.pass(3_000).then(page.hang)],
    ['it comes back', [true, true], ({ clock, page }) => clock.pass(3_000).then(page.hang).then(page.comeBack)],
  ]
  for (const [what, opens, happens] of cases) assert.deepEqual(await opensAgain(happens), opens, what)
})

test('a page that stood is no longer in doubt, also where the disk is full by then', async () => {
  let stored: unknown
  let isFull = false
  const file = {
    read: () => stored,
    write(value: unknown) {
      if (isFull) throw Object.assign(new Error('no space'), { code: 'ENOSPC' })
      stored = value
    },
  }
  for (const _ of ['first', 'second']) {
    isFull = false
    const { clock } = await open(file, () => {
      stored = undefined
    })
    await settle()
    isFull = true
    await clock.pass(3_000)
  }
  assert.equal(await createDoubtedPlace({ ...places(), file, forget: assert.fail, log() {} }).avoid(), undefined)
})

test('a start doesn’t open the page of somebody else who has the server’s address by now', async () => {
  const file = { read: () => undefined, write: assert.fail }
  const given = places('changed')
  const avoided = await createDoubtedPlace({ ...given, file, forget() {}, log: () => {} }).avoid()
  assert.deepEqual(avoided, { place: office, why: 'changed' })
  assert.equal(given.places.current().activeId, 'local')

  // Nobody else is there once the way to it through SSH is open, and until then nobody is asked.
  const ssh = { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' }
  const behindSsh = {
    current: () => ({ environments: [{ ...office, ssh }], activeId: 'office' }),
    stayHere: assert.fail,
  }
  const started = createDoubtedPlace({ ...given, places: behindSsh, file, forget() {}, log: () => {} })
  assert.equal(await started.avoid(), undefined)
})
