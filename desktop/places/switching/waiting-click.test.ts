import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../platform/memory/turns.ts'
import { type MadeUpWindow, madeUpWindow, OWN_PAGE, WAKING_SCREEN } from '../../../test/support/made-up-window.ts'
import type { Click } from './waiting-click.ts'

const cloud = 'https://cloud.example/'
const elsewhere = 'https://other.example/'
const isThere = (url: string) => url.startsWith(cloud)
/** A click on something in the Cloud, which leads there unless a test says otherwise. */
const clickOn = ({ go }: MadeUpWindow, what: string, more: Partial<Click> = {}): Click => ({
  ...{ isThere, message: [what], go: () => go(cloud) },
  ...more,
})

test('the place’s page is told once it has loaded, and once only', async () => {
  const window = await madeUpWindow()
  const { page, go, sent, click, clock } = window
  let over = 0
  await click.start(clickOn(window, 'ada', { go: async () => void page.load(cloud), over: () => over++ }))
  assert.deepEqual([page.loading(), sent, over], [true, [], 0])
  await until('the page', () => !page.loading())
  assert.deepEqual([sent, over], [[['ada']], 1])
  await clock.pass(60_000)
  await go(`${cloud}again`)
  // It may have been on screen already.
  await click.start(clickOn(window, 'bo', { go: async () => {} }))
  assert.deepEqual([sent, over], [[['ada'], ['bo']], 1])
})

test('a click outlasts the Cloud’s waking, but neither its time nor a way elsewhere or back', async () => {
  const cases: [meanwhile: (window: MadeUpWindow) => unknown, sends: number][] = [
    [({ go }) => go('about:blank'), 1],
    [({ clock }) => clock.pass(44_999), 1],
    [({ clock }) => clock.pass(45_000), 0],
    [({ go }) => go(elsewhere), 0],
    [({ go }) => go(OWN_PAGE), 0],
    [(window) => window.click.start(clickOn(window, 'newer', { isThere: (url) => url === elsewhere })), 0],
  ]
  for (const [meanwhile, sends] of cases) {
    const window = await madeUpWindow()
    await window.click.start(clickOn(window, 'ada', { go: () => window.go(WAKING_SCREEN) }))
    await meanwhile(window)
    await window.go(cloud)
    assert.equal(window.sent.filter(([what]) => what === 'ada').length, sends, `${meanwhile}`)
  }
})

test('a switch that fails, or that the person calls off, ends the click', async () => {
  const window = await madeUpWindow()
  const { go, sent, click } = window
  await click.start(clickOn(window, 'ada', { go: async () => {} }))
  await go(cloud)
  await go(OWN_PAGE)
  await assert.rejects(
    click.start(clickOn(window, 'bo', { go: () => Promise.reject(new Error('no disk')) })),
    /no disk/,
  )
  await go(cloud)
  assert.deepEqual(sent, [])
})

test('what a page doesn’t hear in time is taken back, unless a newer click has come', async () => {
  const cases: [meanwhile: (window: MadeUpWindow) => unknown, takenBack: number][] = [
    [() => {}, 1],
    [({ click }) => click.heard(), 0],
    [(window) => window.click.start(clickOn(window, 'newer')), 0],
    [({ go }) => go(elsewhere), 0],
  ]
  for (const [meanwhile, takenBack] of cases) {
    const window = await madeUpWindow()
    await window.click.start(clickOn(window, 'new bot', { takeBack: ['forget it'] }))
    await window.clock.pass(9_999)
    await meanwhile(window)
    await window.clock.pass(10_000)
    assert.equal(window.sent.filter(([what]) => what === 'forget it').length, takenBack, `${meanwhile}`)
  }
})

test('the page after a sign-in by code is told too, unless the person was asked for one', async () => {
  for (const [signsInFor, times] of [
    [1_000, 2],
    [10_000, 1],
  ] as const) {
    const window = await madeUpWindow()
    await window.click.start(clickOn(window, 'ada', { go: () => window.go(`${cloud}pair`) }))
    await window.clock.pass(signsInFor)
    await window.go(cloud)
    await window.go(cloud)
    assert.deepEqual(window.sent, Array(times).fill(['ada']))
  }
})
