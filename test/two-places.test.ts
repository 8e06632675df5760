import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { contentOf } from '../server/workspace/content.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('bots in two places are offered once to come together, and know of each other without waking a Cloud', async (t) => {
  const { world, file, start } = await startWorld(t)
  const garage = await world.server({ name: 'Garage' })
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  const first = await start()
  await first.signIn('ana@example.com')
  await first.becomes('connected')
  const { account } = (await first.page.run('fwb.cloudAccount.state()')) as { account: { id: string } }
  const make = (name: string) => `fetch('/api/bots', {
    method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"name":"${name}"}',
  })`
  await first.page.run(make('Rover'))
  await first.page.run(`fwb.workspaces.add('link', '${garage.origin}', '${garage.admit()}')`).catch(() => {})
  const there = await first.pages.showing('Signed in as its owner')
  await there.run(make('Otto'))
  await there.run('fwb.workspaces.thisComputer()').catch(() => {})
  await first.pages.showing('Your team is at home')
  first.app.kill('SIGTERM')
  await first.app.ended

  // My Cloud was read yesterday, and sleeps since.
  const luna = { name: 'My Cloud', kind: 'cloud', bots: ['Luna'], at: Date.now() - 86_400_000 }
  const reads = { v: 2, accounts: { [account.id]: { [`cloud:${cloud.origin}`]: luna } } }
  writeFileSync(file('two-places-read.json'), JSON.stringify(reads))
  cloud.power().sleep()
  const before = cloud.asked().length
  const state = 'fwb.twoPlaces.state()'
  const second = await start()
  await second.becomes('connected')
  const suggest = await until('the offer', async () => Object(await second.page.run(state)).suggest)
  assert.deepEqual(suggest, { key: `server:${garage.origin}`, name: 'Garage', kind: 'server' })
  const toldOf = (heard: unknown) =>
    Object(heard).places?.map(({ kind, bots }: { kind: string; bots: string[] }) => `${kind}: ${bots.at(-1)}`)
  // The first run may have told it of My Cloud's own bots.
  const heard = await until('what Garage heard', () => {
    const all = contentOf(garage.dataDir).records['elsewhere all']
    return String(toldOf(all)) === 'computer: Rover,cloud: Luna' && all
  })
  assert.doesNotMatch(JSON.stringify(heard), /https?:|127\./)
  assert.equal(cloud.asked().length, before)

  await second.page.run(`fwb.twoPlaces.dismiss('${suggest.key}')`)
  assert.equal(existsSync(file('two-places.json')), true)
  assert.deepEqual(JSON.parse(readFileSync(file('two-places.json'), 'utf8')).keys, [suggest.key])
})
