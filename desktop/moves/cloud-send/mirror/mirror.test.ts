import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createBlade } from '../../../../test/support/cuts.ts'
import { sendBetween } from '../../../../test/support/send-between.ts'
import { jsonFile } from '../../../ground/json-file.ts'
import { createCarriers } from '../carriers/carriers.ts'

const ROUTINES = '/api/routines'
/** My Cloud fails at telling how a single thing stands there. */
const SAYS_NO_COPY = { wishes: [{ at: 'GET /api/cloud-send/kind', answer: { proxy: 502 } }] }

/** This computer with the bot Scout, whose automations a test says, and My Cloud. */
async function withScout(t: TestContext) {
  const two = await sendBetween(t, createCarriers())
  const { here, there, to } = two
  for (const side of [here, there]) {
    const { body } = await side.call('GET', '/api/bots?messages=0')
    for (const { id } of (body as { bots: { id: string }[] }).bots) await side.call('DELETE', `/api/bots/${id}`)
  }
  await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  const routine = (side: typeof here, id: string, enabled = true) =>
    side.call('POST', ROUTINES, { id, botId: 'scout', title: id, prompt: 'Look.', every: 86_400_000, enabled })
  return {
    ...two,
    routine,
    async on(side = there) {
      const { body } = await side.call('GET', ROUTINES)
      const { routines } = body as { routines: { id: string; enabled: boolean }[] }
      return routines.flatMap(({ id, enabled }) => (enabled ? id.slice('routine:'.length) : [])).sort()
    },
    /** What My Cloud was asked since this was last asked. */
    asked: (
      (seen = 0) =>
      () => {
        const all = to.asked().filter(({ url }) => !url.startsWith('/api/auth/'))
        const fresh = all.slice(seen).map(({ method, url }) => `${method} ${url}`)
        seen = all.length
        return fresh
      }
    )(),
  }
}

test('conversations go row by row, what bots remember once, and a pass with nothing else to do reads no list of what is there', async (t) => {
  const { here, clock, start, asked } = await withScout(t)
  const say = (sendId: string, text = 'Hello') => here.call('POST', '/api/bots/scout/messages', { text, sendId })
  const { mirror, snapshot } = await start()
  await mirror({ records: true, memory: true })
  await say('one')
  assert.equal((await mirror()).chats?.left, 1)
  await clock.pass(5_000)
  asked()
  assert.deepEqual((await mirror()).chats, { conversations: 0, messages: 2, left: 0 })
  assert.ok(!asked().some((one) => one.includes('?move=1') || one.startsWith('GET /api/bots')))
  assert.deepEqual((await mirror()).chats, { conversations: 0, messages: 0, left: 0 })
  assert.deepEqual([snapshot().running, snapshot().last], [null, null])

  const remembers = async () => {
    asked()
    await mirror({ memory: true })
    return asked().filter((one) => one === 'POST /api/cloud-send/memory').length
  }
  assert.equal(await remembers(), 0)
  await here.call('PUT', '/api/bots/scout/memory/file', { path: 'MEMORY.md', text: 'Likes trains.' })
  assert.deepEqual([await remembers(), await remembers()], [1, 0])

  await say('two')
  await clock.pass(5_000)
  // The app starts anew.
  assert.equal((await (await start()).mirror()).chats?.messages, 2)
})

test('My Cloud’s switches follow this computer’s, and what is deleted here stops there once', async (t) => {
  const { here, there, to, start, routine, on, asked } = await withScout(t)
  const turn = (side: typeof here, id: string, enabled: boolean) => side.call('PATCH', `${ROUTINES}/${id}`, { enabled })
  const { mirror } = await start()
  for (const id of ['stays', 'turned-off', 'deleted']) await routine(here, id)
  const first = await mirror({ records: true })
  assert.deepEqual([first.switched, first.failed, await on()], [3, [], ['deleted', 'stays', 'turned-off']])

  await routine(there, 'theirs')
  await routine(here, 'theirs', false)
  await turn(here, 'turned-off', false)
  await there.call('PUT', '/api/cloud-send/kind', {
    v: 1,
    key: 'routine:guest',
    record: { botId: 'scout', title: 'guest', prompt: 'Look.', changedAt: 1, confined: true },
  })
  await turn(there, 'guest', true)
  await routine(here, 'guest', false)
  await here.call('DELETE', '/api/routines/deleted')
  to.wish(SAYS_NO_COPY)
  assert.equal((await mirror({ records: true })).switched, 0)
  to.wish({})
  assert.equal((await mirror({ records: true })).switched, 2)
  assert.deepEqual(await on(), ['guest', 'stays', 'theirs'])

  await turn(there, 'deleted', true)
  assert.equal((await mirror({ records: true, everything: true })).switched, 1)
  assert.deepEqual(await on(), ['deleted', 'guest', 'stays'])
  asked()
  await mirror({ records: true, everything: true })
  assert.ok(asked().every((one) => one.startsWith('GET ')))
})

test('a bot that was deleted here is archived there once, and none by a computer that lists no bots, lost its folder or put it back', async (t) => {
  const { here, there, from, start } = await withScout(t)
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await there.call('POST', '/api/bots', { id: 'pip', name: 'Pip' })
  const { mirror, mirrorable } = await start()
  await mirror({ records: true })
  const hidden = async () => {
    const { body } = await there.call('GET', '/api/bots?messages=0')
    return (body as { bots: { id: string; hidden?: boolean }[] }).bots.flatMap(({ id, hidden }) => (hidden ? id : []))
  }
  from.wish({ wishes: [{ at: 'GET /api/cloud-send?move=1', answer: { status: 200, body: { v: 1, items: [] } } }] })
  assert.equal((await mirror({ records: true })).archived, 0)
  from.wish({})
  await here.call('DELETE', '/api/bots/juno')
  assert.equal((await mirror({ records: true })).archived, 1)
  assert.deepEqual(await hidden(), ['juno'])
  await there.call('PATCH', '/api/bots/juno', { hidden: false })
  assert.equal((await mirror({ records: true })).archived, 0)
  assert.deepEqual(await hidden(), [])

  await here.call('POST', '/api/bots', { id: 'kiwi', name: 'Kiwi' })
  await mirror({ records: true })
  await here.call('DELETE', '/api/bots/kiwi')
  const isFolderLost = async () => Object(await mirrorable({ sole: false })).isFolderLost
  assert.equal(await isFolderLost(), undefined)
  from.wish({ identity: 'made-anew' })
  assert.equal(await isFolderLost(), undefined, 'Scout is still here')
  assert.equal((await mirror({ records: true })).archived, 0)

  const passes = jsonFile(join(from.dataDir, 'passes.json'))
  const earlier = passes.read()
  const entitle = (title: string) => here.call('PATCH', '/api/bots/scout', { title })
  for (const id of ['lime', 'plum']) await here.call('POST', '/api/bots', { id, name: id })
  await entitle('Finds the way')
  await mirror({ records: true })
  await here.call('DELETE', '/api/bots/lime')
  await entitle('New')
  passes.write(earlier)
  assert.equal((await mirror({ records: true })).archived, 0)
  const { body } = await there.call('GET', '/api/bots?messages=0')
  const { bots } = body as { bots: { id: string; title?: string }[] }
  assert.equal(bots.find(({ id }) => id === 'scout')?.title, 'Finds the way')
  await here.call('DELETE', '/api/bots/plum')
  // The app is killed once only the folder has counted the pass.
  const blade = createBlade({ at: 1, how: 'killed before' })
  void (await start({ blade })).mirror({ records: true })
  await blade.fell
  assert.equal(blade.effects[0], 'passes')
  assert.equal((await (await start()).mirror({ records: true })).archived, 1)
})

test('what My Cloud runs tells whether this computer may run the bots, and what must stop there when it leaves', async (t) => {
  const { here, there, from, to, start, routine, on, asked } = await withScout(t)
  const { mirror, mirrorable, mirrorLeave, sharedWith } = await start()
  await routine(here, 'r1')
  await mirror({ records: true })
  for (const sole of [true, false]) assert.deepEqual(await mirrorable({ sole }), { ok: true })
  await here.call('PATCH', `${ROUTINES}/r1`, { enabled: false })
  assert.deepEqual(await mirrorable({ sole: false }), { ok: true })

  await routine(there, 'new')
  assert.deepEqual(await mirrorable({ sole: false }), { ok: false, why: 'automations', names: ['new'] })
  await there.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
  assert.deepEqual(await mirrorable({ sole: false }), { ok: false, why: 'bots', names: ['Nova'] })
  const { keys, ...behind } = { keys: [] as readonly string[], ...(await mirrorable({ sole: true })) }
  assert.deepEqual(behind, { ok: false, why: 'behind', names: ['Nova', 'new'] })
  assert.deepEqual(keys, ['bot:nova', 'routine:new'])

  asked()
  assert.equal(await mirrorLeave(), 0)
  assert.ok(asked().every((one) => one.startsWith('GET ')))
  await here.call('PATCH', `${ROUTINES}/r1`, { enabled: true })
  // For a moment, this computer doesn't say whether it is on.
  from.wish({ wishes: [{ at: 'GET /api/cloud-send/kind', times: 2, answer: { status: 500 } }] })
  await assert.rejects(mirrorLeave(), { code: 'local' })
  await assert.rejects(sharedWith(to.origin), { code: 'local' })
  assert.deepEqual(await sharedWith(to.origin), ['routine:r1'])
  assert.equal(await mirrorLeave(), 1)
  assert.deepEqual(await on(), ['new'])
  // A pass that was under way as this computer left.
  await mirror({ records: true, isApart: () => true })
  assert.deepEqual(await on(), ['new'])
})

test('what was made on My Cloud for a bot that is about to leave comes here once, and is on', async (t) => {
  const { here, there, to, start, routine, on } = await withScout(t)
  const { mirror, bringMade } = await start()
  await routine(here, 'mine')
  await mirror({ records: true })
  const bring = async () => (await bringMade(there, here, 'scout')).map(({ label }) => label)
  await there.call('POST', '/api/bots', { id: 'kiwi', name: 'Kiwi' })
  await there.call('POST', ROUTINES, { id: 'kiwis', botId: 'kiwi', title: 'kiwis', prompt: 'Look.', every: 86_400_000 })
  for (const id of ['new', 'paused', 'deleted']) await routine(there, id, id !== 'paused')
  to.wish(SAYS_NO_COPY)
  assert.deepEqual(await bring(), ['new', 'paused', 'deleted'])
  to.wish({})
  assert.deepEqual([await bring(), await on(here)], [[], ['deleted', 'mine', 'new']])

  await mirror({ records: true })
  await here.call('DELETE', `${ROUTINES}/deleted`)
  await here.call('PATCH', `${ROUTINES}/new`, { enabled: false })
  await routine(there, 'late')
  const garage = { id: 'place-s0a1b2c3d', name: 'Garage' }
  await here.call('POST', '/api/bot-moves/scout', { v: 1, state: 'moving', team: garage })
  assert.deepEqual([await bring(), await on(here)], [['late'], []])
  await here.call('DELETE', '/api/bot-moves/scout')
  assert.deepEqual([await bring(), await on(here)], [[], ['late', 'mine']])

  // What a bot may do without asking is for this computer's owner to say.
  await there.call('PATCH', '/api/bots/kiwi', { soul: 'Be round.', approvalMode: 'full', alwaysAllow: ['*'] })
  await bringMade(there, here)
  const { record } = Object((await here.call('GET', '/api/cloud-send/kind?key=bot%3Akiwi')).body)
  assert.deepEqual([record.soul, record.approvalMode, record.alwaysAllow], ['Be round.', undefined, undefined])
})

/** A bot that wrote on both sides, which knew the same of it before, and is about to leave. */
async function withWritten(t: TestContext) {
  const { here, there, start } = await withScout(t)
  const send = await start()
  const write = (side: typeof here, name: string, text: string, expect = '') => {
    const about = {
      path: `workspaces/scout/${name}`,
      size: `${text.length}`,
      sha256: hash('sha256', text),
      offset: '0',
    }
    const query = new URLSearchParams({ ...about, ...(expect && { expect: hash('sha256', expect) }) })
    return side.upload(`/api/cloud-send/files?${query}`, Buffer.from(text), 'application/octet-stream')
  }
  await write(here, 'plan.md', 'old')
  await write(here, 'draft.md', 'draft')
  await write(here, 'both.md', 'both')
  await send.mirror({ records: true, memory: true, files: true })
  await write(here, 'plan.md', 'new', 'old')
  await write(there, 'draft.md', 'better', 'draft')
  await write(here, 'both.md', 'mine', 'both')
  await write(there, 'both.md', 'theirs', 'both')
  await write(there, 'trip.md', 'Rome')
  const note = { path: 'MEMORY.md', text: 'Likes trains.' }
  await there.call('PUT', '/api/bots/scout/memory/file', note)
  const team = { id: 'place-s0a1b2c3d', name: 'Garage' }
  await here.call('POST', '/api/bot-moves/scout', { v: 1, state: 'moving', team })
  return {
    ...{ here, there, send, note },
    async holds(side: typeof here, texts: Readonly<Record<string, string>>) {
      const { files } = Object((await side.call('GET', '/api/cloud-send/files?bot=scout')).body)
      assert.deepEqual(
        files.map(({ path, sha256 }: { path: string; sha256: string }) => [path.split('/').at(-1), sha256]).sort(),
        Object.entries({ ...texts, 'draft.md': 'better', 'plan.md': 'new', 'trip.md': 'Rome' }).map(([name, text]) => [
          name,
          hash('sha256', text),
        ]),
      )
    },
  }
}

test('what a bot that is about to leave wrote on My Cloud comes here, and nothing old with it', async (t) => {
  const { here, there, send, note, holds } = await withWritten(t)
  for (const _ of ['once', 'again']) assert.deepEqual(await send.bringMade(there, here, 'scout'), [])
  await holds(here, { 'both (My Cloud).md': 'theirs', 'both.md': 'mine' })
  assert.deepEqual(Object((await here.call('GET', '/api/cloud-send/memory?bot=scout')).body).files, [note])
})

test('what a bot that is about to leave My Cloud wrote here goes there, and nothing old with it', async (t) => {
  const { there, send, holds } = await withWritten(t)
  for (const _ of ['once', 'again']) assert.deepEqual(await send.sendWritten('scout', 'Laptop'), [])
  await holds(there, { 'both (Laptop).md': 'mine', 'both.md': 'theirs' })
})
