import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../platform/memory/turns.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { madeUpWindow, OWN_PAGE } from '../../../test/support/made-up-window.ts'
import { createBannerClicks } from './banner-clicks.ts'

const pages: Readonly<Record<string, string>> = { computer: OWN_PAGE, office: 'https://office.example/' }

/** The window on this computer's page, and banners of this computer and of a server. */
async function withBanners() {
  const window = await madeUpWindow()
  const { page, click, clock, go, sent } = window
  const did: string[] = []
  let turn = 0
  const placeAt = (url: string) => {
    const id = Object.keys(pages).find((name) => pages[name] === url)
    return id === undefined ? undefined : place(id)
  }
  const place = (id: string) => ({
    id,
    async open() {
      turn += 1
      did.push(id)
      await go(pages[id] ?? '')
    },
  })
  const clicks = createBannerClicks({
    reveal: () => void did.push('revealed'),
    shown: () => (page.loading() ? undefined : page.url()),
    placeAt,
    turn: () => turn,
    waiting: click,
    clock,
  })
  page.on('stopped', clicks.arrived)
  return {
    ...window,
    did,
    goElsewhere() {
      turn += 1
    },
    opened: () => sent.map(([channel, bot]) => `${channel} ${Object(bot).threadId}`),
    banner: (id: string, threadId = 'chat') => clicks.clicked(place(id), { botId: 'ada', threadId }),
  }
}
const OPENS = 'desktop-notifications:open'

test('a click brings up the banner’s place, which opens the conversation once', async () => {
  const { banner, did, opened, go } = await withBanners()
  banner('computer')
  await settle()
  await go(OWN_PAGE)
  assert.deepEqual([did, opened()], [['revealed'], [`${OPENS} chat`]])
  banner('office', 'task')
  await until('the conversation there', () => opened().length > 1)
  await go(pages.office ?? '')
  assert.deepEqual([did.slice(1), opened().slice(1)], [['revealed', 'office'], [`${OPENS} task`]])
})

test('what the window is loading goes first, unless the person goes elsewhere or two minutes pass', async () => {
  const cases: [
    loads: string,
    meanwhile: (window: Awaited<ReturnType<typeof withBanners>>) => unknown,
    does: string[],
  ][] = [
    ['office', () => {}, []],
    ['computer', () => {}, ['office']],
    ['computer', ({ clock }) => clock.pass(120_000), ['office']],
    ['computer', ({ clock }) => clock.pass(120_001), []],
    ['computer', ({ goElsewhere }) => goElsewhere(), []],
  ]
  for (const [loads, meanwhile, does] of cases) {
    const window = await withBanners()
    const loaded = window.go(pages[loads] ?? '')
    window.banner('office')
    assert.deepEqual([window.did, window.opened()], [['revealed'], []])
    await meanwhile(window)
    await loaded
    await window.go('about:blank')
    assert.deepEqual(window.did.slice(1), does)
  }
})

test('of two clicks only the later one counts', async () => {
  const { banner, opened, go } = await withBanners()
  banner('office', 'first')
  banner('office', 'second')
  await until('a conversation', () => opened().length > 0)
  await go(pages.office ?? '')
  assert.deepEqual(opened(), [`${OPENS} second`])
})
