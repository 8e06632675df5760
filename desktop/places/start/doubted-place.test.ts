import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createDoubtedPlace } from './doubted-place.ts'

const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' } as const

/** One run of the app on the server's page; answers whether the next start would open it again. */
async function opensAgain(happens: (run: Awaited<ReturnType<typeof open>>) => unknown) {
  const run = await open()
  await happens(run)
  await settle()
  const next = createDoubtedPlace(run)
  return !next.avoid()
}

async function open() {
  const { shell, inside, openPage } = createMemoryShell()
  const page = await openPage('about:blank')
  const window = shell.windows.holding(page)
  assert.ok(window)
  const clock = createMadeUpClock()
  let stored: unknown
  let activeId = 'office'
  const needs = {
    file: {
      read: () => stored,
      write(value: unknown) {
        stored = value
      },
    },
    places: {
      current: () => ({ environments: [office], activeId }),
      stayHere() {
        activeId = 'local'
      },
    },
    clock,
    log: () => {},
  }
  const { watch, quit } = createDoubtedPlace(needs)
  watch(window)
  await page.load('https://office.example/')
  return { ...needs, window, page: inside(page), quit, clock }
}

test('a start opens the server of the last one again, unless its page may be what ended that', async () => {
  const cases: [what: string, opens: boolean, Parameters<typeof opensAgain>[0]][] = [
    ['the app is killed while the page loads', false, () => {}],
    ['the page takes the window along', false, ({ window }) => window.destroy()],
    ['the person quits at once', true, ({ quit }) => quit()],
    ['the app is killed later', true, ({ clock }) => clock.pass(3_000)],
    ['the page hangs later', false, ({ clock, page }) => clock.pass(3_000).then(page.hang)],
    ['it comes back', true, ({ clock, page }) => clock.pass(3_000).then(page.hang).then(page.comeBack)],
  ]
  for (const [what, opens, happens] of cases) assert.equal(await opensAgain(happens), opens, what)
})
