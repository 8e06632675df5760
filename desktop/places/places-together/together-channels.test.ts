import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpList } from './made-up-list.ts'
import { noClicks } from './made-up-neighbours.ts'
import { installPlacesTogether } from './together-channels.ts'

test('only this computer’s page and My Cloud’s may ask, and what they send is read strictly', async (t) => {
  const clicks: unknown[][] = []
  const note =
    (what: string) =>
    (...given: unknown[]) =>
      void clicks.push([what, ...given])
  const { together } = await createMadeUpList(t, {
    clicks: () => ({
      ...noClicks,
      open: note('open') as never,
      openInPlace: note('in place') as never,
      newBot: note('new'),
    }),
  })
  const { shell, openPage, inside } = createMemoryShell()
  const page = inside(await openPage('https://elsewhere.test/'))
  let asking: 'local' | 'cloud' | undefined
  installPlacesTogether({ hub: shell.hub, asking: () => asking, rail: () => asking === 'local', together })
  const ask = (verb: string, ...sent: unknown[]) => page.call(`places-together:${verb}`, ...sent)

  const refused = /Only this computer's page and My Cloud's page list each other's bots\./
  await assert.rejects(ask('state'), refused)
  await assert.rejects(ask('new-bot-heard'), refused)
  await assert.rejects(ask('rail-set', true), /Only the window's rail turns this from a circle's menu\./)

  asking = 'local'
  assert.deepEqual([await ask('rail-set', true), await ask('rail-set', 'yes')], [true, false])
  assert.equal(((await ask('set', true, 'notice')) as { on: boolean }).on, true)
  assert.equal(((await ask('set', 'yes')) as { on: boolean }).on, false)
  asking = 'cloud'
  assert.equal(((await ask('state')) as { here: string }).here, 'cloud')
  await assert.rejects(ask('set', true), /Turn this on from this computer's page\./)

  asking = 'local'
  await ask('open', 'b1', 'https://studio.example')
  await ask('open', 'b1', 's0a1b2c3d')
  await ask('new-bot', 'cloud')
  // A bot may be called as a place is.
  await ask('open-in-place', 'cloud', true)
  await ask('open-in-place', 's0a1b2c3d', 'cloud', 'yes')
  assert.deepEqual(clicks, [
    ['open', 'computer', 'b1', undefined],
    ['open', 'computer', 'b1', 's0a1b2c3d'],
    ['new', 'computer', undefined],
    ['in place', 'computer', 'cloud', { fresh: true }],
    ['in place', 'computer', 'cloud', { fresh: false, place: 's0a1b2c3d' }],
  ])
})
