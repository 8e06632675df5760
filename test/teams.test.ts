import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a link opens its team once somebody signs in, and a bot moves there although the app is killed at the switch', async (t) => {
  const { world, hosted, file, start, approve } = await startWorld(t)
  const acme = await world.cloud({ name: 'Acme', kind: 'team' })
  const read = (name: string) => JSON.parse(readFileSync(file(name), 'utf8'))

  const first = await start({ args: [`marlzelk://team/${acme.identity()}`] })
  await approve('ana@example.com')
  await first.pages.showing('Signed in as its member')
  await until('the landing', () => read('team-landing.json').accounts.length)
  first.app.kill('SIGKILL')
  await first.app.ended
  const codes = hosted.asked().filter(({ url }) => url.endsWith('/pairing'))
  assert.deepEqual([codes.length, read('team-landing.json').teams], [1, [acme.identity()]])

  await world.cloud({ name: 'My Cloud' })
  const second = await start({ showing: 'Signed in as its member' })
  await second.page.run('fwb.workspaces.thisComputer()').catch(() => {})
  const here = await second.pages.showing('Your team is at home')
  void here.run('fwb.workspaces.menu()').catch(() => {})
  await second.pages.pick('My Cloud · ')
  const { run } = await second.pages.showing('Signed in as its owner')
  for (const [route, body] of [
    ['bots', { id: 'atlas', name: 'Atlas' }],
    ['routines', { id: 'r1', botId: 'atlas', title: 'Look', prompt: 'Look.', every: 2_000 }],
  ] as const) {
    const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
    assert.equal(await run(`fetch('/api/${route}', ${JSON.stringify(init)}).then(({ ok }) => ok)`), true)
  }
  acme.wish({ wishes: [{ at: 'POST /api/team-move-in/atlas/done', times: 1, kill: second.app.pid }] })
  await run(`fwb.cloudSendPage.moveToTeamCoded('atlas', '${acme.identity()}', 'Atlas')`)
  await second.app.ended
  assert.equal(read('team-moves.json').moves[0].phase, 'switch')

  await start({ showing: 'Lives in Acme' })
  await until('the end of the move', () => read('team-moves.json').moves[0].phase === 'done')
  assert.equal(statSync(file('team-moves.json')).mode & 0o777, 0o600)
  const runs = () => world.runs().filter(({ what }) => what === 'started')
  await until('its routine there', () => runs().at(-1)?.place.name === 'Acme')
  const dues = runs().map(({ due }) => due)
  assert.equal(new Set(dues).size, dues.length, 'ran twice')
})
