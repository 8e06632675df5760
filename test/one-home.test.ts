import assert from 'node:assert/strict'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('an app that is killed on the way to My Cloud goes on from there, no bot works twice, and all come home again', async (t) => {
  const { world, hosted, home, file, start, launch } = await startWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  hosted.clouds().change(cloud.identity(), { moves: true })
  const journal = () => JSON.parse(readFileSync(file('one-home.json'), 'utf8'))
  const killAt = (at: string, pid: number, nth = 1) => cloud.wish({ wishes: [{ at, nth, times: 1, kill: pid }] })

  /** Each start takes some of the few sign-in codes that there are in a while, for the service as well. */
  async function minutesPass() {
    rmSync(file('cloud-codes-custom.json'), { force: true })
    await hosted.stop()
    await hosted.start()
  }

  const first = await start()
  await first.becomes('signed-out')
  assert.equal(await first.post('/api/bots', { id: 'scout', name: 'Scout' }), true)
  for (const id of ['r1', 'r2']) {
    assert.equal(
      await first.post('/api/routines', { id, botId: 'scout', title: id, prompt: 'Look.', every: 2_000 }),
      true,
    )
  }
  const letter = `localStorage['kiv-draft:trip']`
  await first.page.run(`${letter} = 'Dear'`)
  const picture = await first.page.run(`(async () => {
    const body = new Blob(['a picture'], { type: 'image/png' })
    const answer = await fetch('/api/attachments', { method: 'POST', headers: { 'content-type': body.type }, body })
    const name = (await answer.json()).path.split('/').at(-1)
    localStorage['kiv-draft-pictures:trip'] = JSON.stringify([name])
    return name
  })()`)
  killAt('POST /api/bots', first.app.pid, 2)
  await first.signIn('ana@example.com')
  await first.app.ended
  assert.equal(journal().phase, 'copy')

  // As it is right after this computer stopped for the last part.
  writeFileSync(file('one-home.json'), JSON.stringify({ ...journal(), phase: 'freeze' }))
  writeFileSync(join(home.folder, 'data/moved.json'), JSON.stringify({ cloud: cloud.origin }))
  for (const [at, phase, nth] of [
    ['PUT /api/cloud-send/kind', 'final', 1],
    ['POST /api/cloud-send/verify-secrets', 'check', 1],
    ['PATCH /api/routines', 'switch', 2],
  ] as const) {
    await minutesPass()
    const app = launch()
    killAt(at, app.pid, nth)
    await app.ended
    assert.equal(journal().phase, phase)
  }
  cloud.wish({})
  await minutesPass()
  const last = await start({ showing: 'Signed in as its owner' })
  await until('the end of the move', () => journal().phase === 'done')
  const line = Object(await last.page.run('fwb.cloudSendPage.notice()')).move
  assert.deepEqual([line.phase, line.counts.bots, line.counts.routines], ['done', 2, 2])

  const started = () => world.runs().filter(({ what }) => what === 'started')
  const lastOnes = () => started().slice(-2)
  await until('both routines there', () => {
    const routines = new Set(lastOnes().map(({ automation }) => automation))
    return routines.size === 2 && lastOnes().every(({ place }) => place.name === 'My Cloud')
  })
  const dues = started().map(({ automation, due }) => `${automation} ${due}`)
  assert.equal(new Set(dues).size, dues.length, 'ran twice')

  const page = await last.pages.at(cloud.origin)
  const names = `fetch('/api/bots').then((answer) => answer.json()).then(({ bots }) => bots.map(({ name }) => name).sort())`
  assert.deepEqual(await page.run(names), ['Scout', 'Zelk'], 'the first bot that My Cloud had gave way to theirs')
  assert.equal(await page.run(letter), 'Dear', 'a half-written letter came along')
  const there = `fetch('/api/attachments/${picture}').then((answer) => answer.text())`
  assert.equal(await page.run(there), 'a picture', 'and so did its picture')
  await page.run(`${letter} = 'Dear Ben'`)

  // The person keeps them here after all: the app opens again, once, with all that was there.
  await last.page.run('fwb.cloudSendPage.setKeepHere(true)')
  await until('what was on there is on here', () => journal().phase === 'back' && !journal().switchBack)
  const again = await last.pages.showing('Your team is at home')
  assert.equal(await again.run(letter), 'Dear Ben')
  assert.deepEqual(await again.run('fwb.cloudSendPage.notice().then(({ move }) => move)'), {
    phase: 'back',
    kept: true,
    sole: true,
  })
})
