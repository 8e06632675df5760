import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { startScreen } from '../platform/linux/display/test-screen.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('bots that stay here work while the app is open, and My Cloud goes on with them when it closes', async (t) => {
  const { world, hosted, file, start } = await startWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  hosted.clouds().change(cloud.identity(), { moves: true })
  mkdirSync(file('.'), { recursive: true })
  writeFileSync(file('one-home-keep.json'), JSON.stringify({ v: 1, on: true }))
  const started = () => world.runs().filter(({ what }) => what === 'started')
  const runsAt = (isCloud: boolean) =>
    until(isCloud ? 'My Cloud' : 'this computer', () => (started().at(-1)?.place.name === 'My Cloud') === isCloud)

  const first = await start()
  await first.becomes('signed-out')
  const routine = { id: 'r1', botId: 'scout', title: 'r1', prompt: 'Look.', every: 1_000 }
  for (const [route, body] of [
    ['/api/bots', { id: 'scout', name: 'Scout' }],
    ['/api/routines', routine],
  ] as const) {
    await first.page.run(`fetch('${route}', {
      method: 'POST', headers: { 'content-type': 'application/json' }, body: '${JSON.stringify(body)}',
    }).then(({ ok }) => ok)`)
  }
  await first.signIn('ana@example.com')
  await until('the lease', () => cloud.asked().some(({ method, url }) => `${method} ${url}` === 'POST /api/home-lease'))
  await until('the routine there', () =>
    cloud.asked().some(({ method, url }) => `${method} ${url}` === 'PATCH /api/routines/r1'),
  )
  cloud.wish({ wishes: [{ at: 'POST /api/auth/logout', fate: 'never' }] })
  const quitAt = Date.now()
  first.app.kill('SIGTERM')
  await first.app.ended
  assert.ok(Date.now() - quitAt < 12_000, 'a Cloud that says nothing keeps the app from ending')
  await runsAt(true)
  const session = await startScreen({ manager: true })
  const second = await start()
  await runsAt(false)
  await session.stop() // as the person logs out
  await second.app.ended
  await runsAt(true)

  const dues = started().map(({ due }) => due)
  assert.equal(new Set(dues).size, dues.length, 'ran twice')
})
