import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the bots that the person picks go to My Cloud, also when the app is killed on the way, and the others stay', async (t) => {
  const { world, hosted, file, start, launch } = await startWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  hosted.clouds().change(cloud.identity(), { moves: true })
  const killAt = (at: string, pid: number) => cloud.wish({ wishes: [{ at, times: 1, kill: pid }] })
  const move = () => JSON.parse(readFileSync(file('bot-moves.json'), 'utf8')).moves[0]

  const first = await start()
  await first.becomes('signed-out')
  for (const id of ['atlas', 'juno', 'miso']) {
    assert.equal(await first.post('/api/bots', { id, name: id }), true)
    assert.equal(await first.post('/api/routines', { id, botId: id, title: id, prompt: 'Look.', every: 2_000 }), true)
  }
  await first.signIn('ana@example.com')
  const line = async () => Object(await first.page.run('fwb.cloudSendPage.notice()')).move?.phase
  await until('the question which bots move', async () => (await line()) === 'choose')

  killAt('GET /api/cloud-send/manifest', first.app.pid)
  await first.page.run('fwb.cloudSendPage.moveBots(["atlas", "juno"])').catch(() => {})
  await first.app.ended
  assert.equal(move().phase, 'check')
  const second = launch()
  killAt('POST /api/cloud-send/arrived', second.pid)
  await second.ended
  assert.equal(move().phase, 'switch')

  cloud.wish({})
  const last = await start()
  await until('the end of the move', () => move().phase === 'done')
  const started = () => world.runs().filter(({ what }) => what === 'started')
  const before = started().length
  await until(
    'all at work',
    () =>
      new Set(
        started()
          .slice(before)
          .map(({ automation }) => automation),
      ).size === 3,
  )
  const places = started()
    .slice(before)
    .map(({ automation, place }) => `${automation} ${place.name === 'My Cloud' ? 'there' : 'here'}`)
  assert.deepEqual([...new Set(places)].sort(), ['routine:atlas there', 'routine:juno there', 'routine:miso here'])
  const dues = started().map(({ automation, due }) => `${automation} ${due}`)
  assert.equal(new Set(dues).size, dues.length, 'ran twice')

  const keep = 'fwb.cloudSendPage.keepHere()'
  assert.deepEqual(await last.page.run(keep), { shown: true, on: true, moved: false, coming: false })
  assert.equal(existsSync(file('one-home.json')), false)
})
