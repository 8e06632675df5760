import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createBlade } from '../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../test/support/home-between.ts'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'

const LIST = 'workspaces/juno/list.txt'
const MONTH = 30 * 24 * 3_600_000

/** All bots moved to My Cloud, which was then put back to an earlier day, and where the person deleted a conversation. */
async function putBack(t: TestContext, { minutes = false } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'put-back-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, there, to, clock } = two
  const say = (id: string) => here.call('POST', '/api/bots/juno/messages', { text: id, threadId: id, sendId: id })
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await say('deleted')
  await clock.pass(5_000)
  // They go on typing.
  await two.run(createBlade(), { isOver: ({ phase }) => phase === 'wait', needs: { lastInput: clock.now } })
  const earlier = join(home, 'earlier')
  cpSync(to.dataDir, earlier, { recursive: true })
  await here.call('POST', '/api/routines', { id: 'r1', botId: 'juno', title: 'News', prompt: 'News?', every: MONTH })
  if (!minutes) await writeMore()
  await clock.pass(5_000)
  await two.run()
  await to.stop()
  rmSync(to.dataDir, { recursive: true })
  cpSync(earlier, to.dataDir, { recursive: true })
  await to.start()
  if (!minutes) await there.call('DELETE', '/api/threads/deleted')
  const cloud = { account: 'ana', ready: true, moves: true, ended: false, paid: false, verified: true }
  return { ...two, needs: { cloud: () => ({ ...cloud, origin: to.origin, machine: to.origin }) } }

  async function writeMore() {
    await say('lost')
    await here.call('POST', '/api/bots', { id: 'late', name: 'Late' })
    await here.call('POST', '/api/routines', { id: 'r2', botId: 'late', title: 'Late', prompt: 'Late?', every: MONTH })
    const file = new URLSearchParams({ path: LIST, size: '4', sha256: hash('sha256', 'milk'), offset: '0' })
    await here.upload(`/api/cloud-send/files?${file}`, Buffer.from('milk'), 'text/plain')
  }
}

/** What a place has of it. */
async function heldAt({ call }: OwnerSession, dataDir: string) {
  const ask = async (route: string) => JSON.stringify((await call('GET', route)).body)
  return {
    lost: (await ask('/api/threads/lost/messages')).includes('"lost"'),
    deleted: (await ask('/api/threads/deleted/messages')).includes('"deleted"'),
    late: (await ask('/api/bots?messages=0')).includes('"late"'),
    itsRoutine: (await ask('/api/cloud-send/manifest?files=0')).includes('"routine:r2"'),
    routine: (await ask('/api/cloud-send/manifest?files=0')).includes('{"key":"routine:r1","on":true}'),
    file: existsSync(join(dataDir, LIST)),
  }
}
const WHOLE = { lost: true, deleted: false, late: true, itsRoutine: true, routine: true, file: true }

test('My Cloud has again what it lost as soon as the app opens, and only then the copy here is deleted', async (t) => {
  const { start, there, to, clock, needs: mine } = await putBack(t)
  const gone = { bot: { id: 'late', name: 'Late' }, team: { id: 'acme', name: 'Acme' } }
  const needs = { cloud: () => ({ ...mine.cloud(), paid: true }), inTeams: () => [gone] }
  const app = await start(createBlade(), { needs })
  app.wentOn('late')
  await app.kick()
  assert.deepEqual(await heldAt(there, to.dataDir), WHOLE)
  const stands = async () => Object((await there.call('GET', '/api/bot-moves/late')).body).movedTo?.state
  assert.equal(await stands(), 'moved', 'it went on into a team')
  await there.call('POST', '/api/bot-moves/late', { v: 1, state: 'back', team: gone.team })
  await clock.pass(MONTH / 30)
  await app.kick()
  assert.equal(await stands(), 'moved', 'it lives in its team alone')
  await clock.pass(MONTH)
  await app.kick()
  assert.equal(app.journal()?.forgot, true)
})

test('My Cloud has all of it again, wherever the app is killed as it gives that back', async (t) => {
  let effects = 0
  for (const part of [Number.NaN, 1 / 6, 1 / 3, 2 / 3]) {
    const { start, there, to, needs } = await putBack(t)
    const blade = createBlade({ at: Math.floor(effects * part), how: 'killed after' })
    await Promise.race([blade.fell, (await start(blade, { needs })).kick()])
    effects ||= blade.effects.length
    await (await start(createBlade(), { needs })).kick()
    assert.deepEqual(await heldAt(there, to.dataDir), WHOLE, `killed after ${blade.effects.at(-1)}`)
  }
})

test('bots that come home bring along what My Cloud lost, and only the copy here still had', async (t) => {
  const { run, here, from } = await putBack(t)
  const comeHome = () =>
    run(createBlade(), { keeps: true, isOver: ({ phase, switchBack }) => phase === 'back' && !switchBack })
  while (await comeHome()) {
    await from.stop()
    await from.start()
  }
  assert.deepEqual(await heldAt(here, from.dataDir), WHOLE)
})

test('a My Cloud that was put back to the minutes of the move has the routines again, and they go on here if it ends', async (t) => {
  const goesOn = await putBack(t, { minutes: true })
  await (await goesOn.start(createBlade(), { needs: goesOn.needs })).kick()
  assert.ok((await heldAt(goesOn.there, goesOn.to.dataDir)).routine)

  const { run, there, here, from, to } = await putBack(t, { minutes: true })
  await there.call('PATCH', '/api/bots/juno', { name: 'June' })
  const comeHome = () =>
    run(createBlade(), {
      cloud: { ready: false, ended: true },
      isOver: ({ phase, switchBack }) => phase === 'back' && !switchBack,
    })
  while (await comeHome()) {
    await from.stop()
    await from.start()
  }
  assert.ok((await heldAt(here, to.dataDir)).routine)
  assert.match(
    JSON.stringify((await here.call('GET', '/api/bots?messages=0')).body),
    /"June"/,
    'what was done there since',
  )
})

test('a server of the person’s own that has lost all bots gets them again, though it knows no computer', async (t) => {
  const { start, here, there, needs } = await putBack(t)
  // Nobody has written to them.
  await here.call('DELETE', '/api/move/freeze')
  for (const thread of ['lost', 'deleted']) await here.call('DELETE', `/api/threads/${thread}`)
  const bots = async () => JSON.stringify((await there.call('GET', '/api/bots?messages=0')).body)
  for (const { id } of JSON.parse(await bots()).bots) await there.call('DELETE', `/api/bots/${id}`)
  const app = await start(createBlade(), { needs: { ...needs, me: async () => null } })
  await app.kick()
  assert.match(await bots(), /"Juno"/)
})

test('what the person deletes there once it is back stays deleted, also where My Cloud doesn’t answer for a while', async (t) => {
  const { start, run, here, there, from, to, clock, needs } = await putBack(t)
  const app = await start(createBlade(), { needs })
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/arrived', times: 1, answer: { status: 503 } }] })
  await app.kick()
  assert.deepEqual(await heldAt(there, to.dataDir), WHOLE)
  await there.call('DELETE', '/api/bots/late')
  await clock.pass(MONTH / 30)
  await app.kick()
  assert.deepEqual(await heldAt(there, to.dataDir), { ...WHOLE, late: false, itsRoutine: false })
  assert.equal(app.journal()?.lacked, undefined)

  // What is in its folder by now never moved there.
  await there.call('PATCH', '/api/routines/r1', { enabled: false })
  await from.stop()
  rmSync(join(from.dataDir, 'environment-id'))
  await from.start()
  await clock.pass(MONTH / 30)
  await app.kick()
  assert.equal((await heldAt(there, to.dataDir)).routine, false)
  await here.call('DELETE', '/api/move/freeze')
  const { bots } = Object((await here.call('GET', '/api/bots?messages=0')).body)
  for (const { id } of bots) await here.call('DELETE', `/api/bots/${id}`)
  await here.call('POST', '/api/bots', { name: 'First' })
  app.close()
  await run(createBlade(), { keeps: true, isOver: ({ leaving }) => leaving === true })
  assert.equal((await heldAt(there, to.dataDir)).routine, false, 'nor as the bots come home')
})
