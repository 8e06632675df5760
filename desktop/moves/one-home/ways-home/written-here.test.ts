import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { type Blade, type Cut, createBlade } from '../../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../../test/support/home-between.ts'
import { jsonFile } from '../../../ground/json-file.ts'

/** Juno has moved to My Cloud, after something was said to her. */
async function junoMoved(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'written-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, there, from, to, clock } = two
  const say = (text: string, more = {}) =>
    here.call('POST', '/api/bots/juno/messages', { text, threadId: 'trip', sendId: text, ...more })
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await say('before')
  await clock.pass(5_000)
  await two.run()

  const known = { account: 'ana', ready: true, moves: true, ended: false, paid: false, verified: true }
  return {
    here,
    there,
    from,
    clock,
    /** While the computer that runs her was away, My Cloud made a bot, which is to come here. */
    async followMyCloud() {
      await there.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
      const cloud = () => ({ ...known, origin: to.origin, machine: to.origin })
      const app = await two.start(createBlade(), { needs: { cloud } })
      await app.goOn(() => app.rejoin(['bot:nova']) === 'known')
      await from.stop()
      await from.start()
    },
    say,
    /** One bot goes to My Cloud alone. */
    async leaveAlone(bot: string) {
      const { body } = await here.call('POST', '/api/cloud-send/scope', { v: 1, bots: [bot] })
      const { scope } = body as { scope: string }
      await (await two.startSend()).send({ reason: 'move', scope })
    },
    /** All bots move to My Cloud again. */
    leave() {
      rmSync(join(home, 'one-home-keep.json'))
      return two.run()
    },
    journal: jsonFile(join(home, 'one-home.json')),
    /** The hosted service says for a while that My Cloud is deleted. */
    calledDeleted: () =>
      two.run(undefined, {
        cloud: { origin: null, ready: false },
        needs: { gone: async () => 'deleted' },
        isOver: ({ phase }) => phase === 'back',
      }),
    /** All bots are about to move there again, and wait for another computer's. */
    beginAnew: () =>
      two.run(undefined, {
        needs: { lease: { take: async () => ({ name: 'Attic' }), release: async () => {} } },
        isOver: ({ phase }) => phase === 'copy',
      }),
    /** The app brings her home, and opens again after every end. */
    async comeHome(blade: Blade = createBlade(), how: Parameters<typeof two.run>[1] = { keeps: true }) {
      const run = (blade: Blade) =>
        two.run(blade, { ...how, isOver: ({ phase, gone, switchBack }) => phase === 'back' && !gone && !switchBack })
      await run(blade)
      do {
        await from.stop()
        await from.start()
      } while (await run(createBlade()))
    },
    said: async () => JSON.stringify((await here.call('GET', '/api/threads/trip/messages')).body),
  }
}

const PICTURES = '/api/cloud-send/chats/attachment'
const LATE_FILE = `/api/cloud-send/files?${new URLSearchParams({
  path: 'workspaces/juno/late.txt',
  size: '4',
  sha256: hash('sha256', 'late'),
  offset: '0',
})}`

/** When the app is killed: at which of its effects, counted from the one that has the backup put in place. */
const KILLS: readonly [when: string, effect: number, how: Cut['how']][] = [
  ['never', Number.NaN, 'killed before'],
  ['before the backup is due', 0, 'killed before'],
  ['as soon as it is', 0, 'killed after'],
  ['before it opens again', 1, 'killed after'],
]

for (const [when, effect, how] of KILLS)
  test(`what the person writes and makes while a backup is about to take its place is there afterwards; killed ${when}`, async (t) => {
    const { here, from, clock, say, comeHome, said } = await junoMoved(t)
    let picture = ''
    const cut = { at: Number.NaN, how }
    const blade = createBlade(cut)
    let isWritten = false
    await comeHome({
      ...blade,
      async request(name, ask) {
        if (name.startsWith('POST /api/workspace-backup/restore')) {
          if (isWritten) cut.at = blade.effects.length + effect
          else {
            const { body } = await here.upload('/api/attachments', Buffer.from('a picture'), 'image/png')
            picture = Object(body).path.replace('attachments/', '')
            await say('late', { attachments: [picture] })
            // At first, this computer can't say what it has.
            const silent = (at: string, times: number) => ({ at: `GET ${at}`, times, answer: { status: 500 } })
            from.wish({ wishes: [silent(`${PICTURES}/${picture}`, 1), silent('/api/cloud-send/manifest', 2)] })
            await here.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
            await here.call('PUT', '/api/bots/juno/memory/file', { path: 'late.md', text: 'late' })
            await here.upload(LATE_FILE, Buffer.from('late'), 'text/plain')
            // A bot at work would keep the backup waiting.
            await clock.pass(5_000)
          }
          isWritten = true
        }
        return blade.request(name, ask)
      },
    })
    assert.match(await said(), /"before".*"late"/)
    from.wish({})
    assert.ok((await here.fetch(`${PICTURES}/${picture}`)).ok)
    assert.ok((await here.call('GET', '/api/bot-moves/nova')).ok)
    assert.match(JSON.stringify((await here.call('GET', '/api/bots/juno/memory')).body), /late.md/)
    assert.match(JSON.stringify((await here.call('GET', '/api/cloud-send/files')).body), /juno\/late.txt/)
  })

test('what the person and the bots write while a computer comes home again is there afterwards', async (t) => {
  const memory = '/api/cloud-send/memory'
  for (const noted of [{ journal: [{ id: 'today' }] }, { about: { learned: ['likes tea'], removed: [] } }]) {
    const bot = 'journal' in noted ? 'juno' : undefined
    const { here, say, journal, comeHome, said } = await junoMoved(t)
    await comeHome()
    journal.write({ ...Object(journal.read()), phase: 'keeping', keptFrom: 'back', rejoin: true })
    const blade = createBlade()
    let asked = 0
    await comeHome({
      ...blade,
      async request(name, ask) {
        // The last time, My Cloud is asked whether it rested.
        if (name === 'POST /api/home-lease' && ++asked === 2) {
          await say('late')
          await here.call('POST', memory, { v: 1, bot, ...noted })
        }
        return blade.request(name, ask)
      },
    })
    assert.match(await said(), /"before".*"late"/)
    assert.partialDeepStrictEqual((await here.call('GET', bot ? `${memory}?bot=${bot}` : memory)).body, noted)
  }
})

test('bots that My Cloud lost, as it was put back to an earlier day, are not lost here as well', async (t) => {
  const { here, there, comeHome, followMyCloud, said } = await junoMoved(t)
  const read = async (route: string) => JSON.stringify((await here.call('GET', route)).body)
  for (const { id } of JSON.parse(await read('/api/bots')).bots) await there.call('DELETE', `/api/bots/${id}`)
  await comeHome()
  assert.match(await read('/api/bots'), /"Juno"/)
  assert.match(await said(), /"before"/)

  await here.call('POST', '/api/routines', { id: 'r1', botId: 'juno', title: 'Daily', prompt: 'Look.', every: 60_000 })
  await followMyCloud()
  await comeHome()
  assert.match(await read('/api/bots'), /"Juno".*"Nova"|"Nova".*"Juno"/)
  assert.match(await read('/api/routines'), /"enabled":true/)
})

test('what is in another folder than the one that the bots left is there beside all that comes home', async (t) => {
  const { here, from, comeHome, said } = await junoMoved(t)
  await from.stop()
  rmSync(join(from.dataDir, 'environment-id'))
  await from.start()
  await here.call('DELETE', '/api/move/freeze')
  await here.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
  await comeHome(createBlade(), { cloud: { ready: false, ended: true } })
  assert.ok((await here.call('GET', '/api/bot-moves/nova')).ok)
  assert.match(await said(), /"before"/)
})

test('a bot that was changed there, came home and was changed here goes back as it is here, and its routine stays off once it is', async (t) => {
  const { here, there, comeHome, leave, leaveAlone } = await junoMoved(t)
  await there.call('PATCH', '/api/bots/juno', { soul: 'changed there' })
  await comeHome()
  await here.call('PATCH', '/api/bots/juno', { soul: 'changed here' })
  await here.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
  for (const id of ['off', 'on'])
    await here.call('POST', '/api/routines', { id, botId: 'juno', title: id, prompt: 'Look.', every: 3_600_000 })
  await leaveAlone('nova')
  await leave()
  assert.match(JSON.stringify((await there.call('GET', '/api/bots')).body), /"soul":"changed here"/)

  // My Cloud has ended. What it has is on its way, and has both of them on.
  await there.call('POST', '/api/move/freeze', {})
  const blade = createBlade()
  await comeHome(
    {
      ...blade,
      async request(name, ask) {
        if (name.startsWith('POST /api/workspace-backup/preview'))
          await here.call('PATCH', '/api/routines/off', { enabled: false })
        return blade.request(name, ask)
      },
    },
    { cloud: { ended: true, ready: false } },
  )
  const { routines } = Object((await here.call('GET', '/api/routines')).body)
  assert.deepEqual(
    routines.map(({ title, enabled }: { title: string; enabled: boolean }) => [title, enabled]),
    [
      ['off', false],
      ['on', true],
    ],
  )
})

test('what was done on a My Cloud that was called deleted comes here once it has really ended, beside what was said since', async (t) => {
  for (const goesOn of [false, true]) {
    const { here, there, clock, calledDeleted, beginAnew, comeHome, say, said } = await junoMoved(t)
    await there.call('POST', '/api/bots/juno/messages', { text: 'there', threadId: 'trip', sendId: 'there' })
    await clock.pass(5_000)
    await calledDeleted()
    await say('since', { threadId: 'home' })
    await clock.pass(5_000)
    if (goesOn) await beginAnew()
    await there.call('POST', '/api/move/freeze', {})
    await comeHome(undefined, { cloud: { ended: true, ready: false } })
    assert.match(await said(), /"before".*"there"/)
    assert.match(JSON.stringify((await here.call('GET', '/api/threads/home/messages')).body), /"since"/)
  }
})
