import assert from 'node:assert/strict'
import { cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { sendBetween } from '../../../test/support/send-between.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { createCarriers } from '../cloud-send/carriers/carriers.ts'
import type { ServerHere } from './answers.ts'
import { bringLate } from './attachments.ts'
import { openMirrorState } from './mirror-state.ts'
import { pullChats } from './pull-chats.ts'

const CHATS = '/api/cloud-send/chats'

/** This computer and My Cloud with one bot on both, and rows that come to either as a test says. */
async function bothWithScout(t: TestContext) {
  const two = await sendBetween(t, createCarriers())
  const { here, there, from } = two
  for (const side of [here, there]) await side.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  const pulled = new Map()
  const homeless = new Map()
  const failed = new Map()
  const held = new Set<string>()
  let stored: unknown = null
  const file: JsonFile = {
    read: () => stored,
    write(value) {
      stored = JSON.parse(JSON.stringify(value))
    },
  }
  let state = openMirrorState({ file })
  const late = () => state.late('https://ana.example')
  const row = (id: string, text = id) => ({ id, kind: 'text', role: 'user', text, at: 1, parent: null })
  const add = (
    side: typeof here,
    threadId: string,
    ids: readonly string[],
    more = {},
    bot = 'scout',
    task = null as object | null,
  ) =>
    side.call('POST', CHATS, {
      v: 1,
      conversations: [
        {
          threadId,
          bot,
          task,
          leaf: null,
          sent: false,
          rows: ids.map((id) => ({ ...row(id), ...more })),
        },
      ],
    })
  const local: ServerHere = {
    call: here.call,
    upload: (route, bytes) => here.upload(route, bytes, 'application/octet-stream'),
  }
  const asked = (place: typeof from) =>
    place
      .asked()
      .filter(({ url }) => url.startsWith(CHATS))
      .map(({ method, url }) => `${method} ${url}`)
  return {
    ...two,
    pulled,
    held,
    add,
    asked,
    late,
    /** In a later launch. */
    bringAgain() {
      state.save()
      state = openMirrorState({ file })
      return bringLate({ session: there, local, late: late() })
    },
    pull: (lost?: () => Promise<unknown>) =>
      pullChats({ session: there, local, late: late(), pulled, homeless, failed, held, ...(lost && { lost }) }),
    async rows(threadId: string) {
      const { body } = await here.call('GET', `${CHATS}/rows?thread=${threadId}&after=0&id=`)
      return (body as { rows: { id: string; text: string }[] }).rows
    },
    async last(threadId: string) {
      const { body } = await there.call('GET', `${CHATS}/rows?thread=${threadId}&after=0&id=`)
      const { last: after, lastId: id } = body as { last: number; lastId: string }
      return { after, id }
    },
  }
}

test('rows that My Cloud gathered come once, and nothing that is here changes', async (t) => {
  const { here, there, from, to, pulled, add, asked, pull, rows, last } = await bothWithScout(t)
  await add(there, 'walk', ['a1', 'a2', 'c1', 'c2'])
  await add(here, 'walk', ['a1', 'a2', 'p1'], { text: 'as it is here' })
  for (const side of [here, there]) await add(side, 'rest', ['r1'])

  assert.deepEqual(await pull(), { conversations: 0, messages: 2, waiting: 0 })
  const own = (id: string) => ({ id, text: 'as it is here' })
  assert.deepEqual(
    (await rows('walk')).map(({ id, text }) => ({ id, text })),
    [own('a1'), own('a2'), own('p1'), { id: 'c1', text: 'c1' }, { id: 'c2', text: 'c2' }],
  )
  assert.deepEqual(Object.fromEntries(pulled), { rest: { after: 1, id: 'r1' }, walk: await last('walk') })
  assert.ok(!asked(to).some((one) => one.includes('rows?thread=rest')), 'what is here already costs no row')

  await there.call('POST', '/api/bots', { id: 'pip', name: 'Pip' })
  await add(there, 'pips', ['p1'], {}, 'pip')
  assert.deepEqual(await pull(), { conversations: 0, messages: 0, waiting: 1 })
  const [before, beforeThere] = [asked(from).length, asked(to).length]
  assert.deepEqual(await pull(), { conversations: 0, messages: 0, waiting: 0 })
  assert.deepEqual([asked(from).length, asked(to).slice(beforeThere)], [before, [`GET ${CHATS}`]])

  await add(there, 'walk', ['c3'])
  const { after, id } = pulled.get('walk')
  assert.equal((await pull()).messages, 1)
  assert.equal(asked(to).at(-1), `GET ${CHATS}/rows?thread=walk&after=${after}&id=${id}`)

  // What a bot may do without asking in a conversation is for this computer's owner to say.
  const task = (title: string, approvalMode: string) => ({ title, updatedAt: 1, approvalMode })
  await add(here, 'trip', ['t1'], {}, 'scout', task('Trip', 'ask'))
  await add(there, 'trip', ['t1', 't2'], {}, 'scout', task('A trip', 'full'))
  await pull()
  const { task: shown } = Object((await here.call('GET', `${CHATS}/rows?thread=trip&after=0&id=`)).body)
  assert.deepEqual([shown.title, shown.approvalMode], ['A trip', 'ask'])
})

test('a My Cloud that was put back to an earlier day has again what went there since, as it is here', async (t) => {
  const { here, there, to, clock, start, add, pull } = await bothWithScout(t)
  let app = await start()
  const step = async () => {
    await pull(app.sendAgain)
    await clock.pass(5_000)
    await app.mirror({ records: true })
  }
  async function putBack() {
    await pull()
    await to.stop()
    rmSync(to.dataDir, { recursive: true })
    cpSync(earlier, to.dataDir, { recursive: true })
    await to.start()
  }
  const routine = (id: string) =>
    here.call('POST', '/api/routines', { id, botId: 'scout', title: id, prompt: 'News?', every: 1e9 })
  await add(here, 'walk', ['a1'])
  await routine('deleted-since')
  await step()
  const earlier = `${to.dataDir}-earlier`
  cpSync(to.dataDir, earlier, { recursive: true })
  await add(here, 'walk', ['a2'])
  await here.call('PATCH', '/api/bots/scout', { name: 'Scott' })
  await here.call('DELETE', '/api/routines/deleted-since')
  await routine('new')
  await step()
  await putBack()
  await step()
  const ask = async (route: string) => JSON.stringify((await there.call('GET', route)).body)
  assert.match(await ask(`${CHATS}/rows?thread=walk&after=0&id=`), /"a2"/)
  assert.match(await ask('/api/bots?messages=0'), /"Scott"/)
  const { automations } = JSON.parse(await ask('/api/cloud-send/manifest?files=0'))
  assert.deepEqual(automations, [
    { key: 'routine:deleted-since', on: false },
    { key: 'routine:new', on: true },
  ])

  // While the app was closed, the person may have changed the bot there.
  await putBack()
  app = await start()
  await step()
  assert.match(await ask('/api/bots?messages=0'), /"Scout"/)
  await here.call('PATCH', '/api/bots/scout', { name: 'Scotty' })
  await step()
  assert.match(await ask('/api/bots?messages=0'), /"Scotty"/)

  await there.call('DELETE', '/api/threads/walk')
  await there.call('POST', '/api/bots/scout/messages', { text: 'Anew', threadId: 'walk', sendId: 'anew' })
  await clock.pass(5_000)
  const { messages } = await pull(async () => assert.fail('the person deleted it'))
  assert.ok(messages > 0)
})

test('a conversation waits while a bot answers in it, and one that was deleted here never comes again', async (t) => {
  const { here, there, clock, pulled, add, asked, to, pull, rows } = await bothWithScout(t)
  const say = (side: typeof here, threadId: string) =>
    side.call('POST', '/api/bots/scout/messages', { text: 'wait 5', threadId, sendId: `${threadId}-said` })
  for (const one of ['busy-there', 'busy-here', 'deleted']) await add(there, one, ['a1'])
  await say(there, 'busy-there')
  await say(here, 'busy-here')
  await add(here, 'deleted', ['a0'])
  await here.call('DELETE', '/api/threads/deleted')
  pulled.set('deleted', { after: 0, id: '' })

  assert.deepEqual(await pull(), { conversations: 0, messages: 0, waiting: 2 })
  assert.deepEqual([...pulled], [['deleted', 'removed']])
  await clock.pass(10_000)
  const before = asked(to).length
  const { messages, waiting } = await pull()
  assert.deepEqual([messages, waiting], [4, 0])
  assert.ok((await rows('busy-here')).some(({ id }) => id === 'a1'))
  assert.ok(
    !asked(to)
      .slice(before)
      .some((one) => one.includes('deleted')),
  )
})

test('attachments come before the rows that name them, and one that is lost keeps no row away', async (t) => {
  const { here, there, from, to, add, asked, pull, rows } = await bothWithScout(t)
  const attach = (side: typeof here, name: string) =>
    side.upload(`${CHATS}/attachment/${name}`, new TextEncoder().encode(name), 'application/octet-stream')
  await attach(here, 'here.txt')
  await attach(there, 'there.txt')
  await attach(there, 'big.txt')
  await add(there, 'walk', ['a1'], { attachments: ['here.txt', 'there.txt', 'lost.txt', 'big.txt'] })
  from.wish({ wishes: [{ at: `POST ${CHATS}/attachment/big.txt`, answer: { status: 413, body: {} } }] })
  // What stands before My Cloud knows of none.
  to.wish({ wishes: [{ at: `GET ${CHATS}/attachment/there.txt`, times: 1, answer: { proxy: 404 } }] })
  await assert.rejects(pull(), { status: 404 })
  const before = asked(from).length
  assert.equal((await pull()).messages, 1)
  assert.deepEqual(
    asked(from)
      .slice(before)
      .filter((one) => one.startsWith('POST') && !one.endsWith('/here.txt')),
    [
      `${CHATS}/verify`,
      `${CHATS}/attachments`,
      `${CHATS}/attachment/there.txt`,
      `${CHATS}/attachment/big.txt`,
      CHATS,
    ].map((route) => `POST ${route}`),
  )
  assert.equal((await rows('walk')).length, 1)
})

test('an attachment for which there was no room comes once there is, also after the app has started anew', async (t) => {
  const { there, from, add, late, pull, bringAgain } = await bothWithScout(t)
  const names = ['big.png', 'small.png']
  for (const name of names)
    await there.upload(`${CHATS}/attachment/${name}`, new TextEncoder().encode(name), 'application/octet-stream')
  await add(there, 'walk', ['a1'], { attachments: names })
  const full = (at: string) => ({
    wishes: [{ at: `POST ${CHATS}/attachment/${at}`, answer: { status: 507, body: {} } }],
  })
  from.wish(full(''))
  assert.equal((await pull()).messages, 1)
  assert.deepEqual([...late()], names)
  from.wish(full('big'))
  assert.deepEqual([await bringAgain(), await bringAgain()], [false, false])
  assert.deepEqual([...late()], ['big.png'], 'there was room for a smaller one')
  from.wish({})
  assert.equal(await bringAgain(), true)
  assert.deepEqual([...late()], [])
})

test('a conversation that My Cloud can’t hand over keeps all others away for a while only', async (t) => {
  const { there, to, add, pull, rows } = await bothWithScout(t)
  await add(there, 'broken', ['a1'], { attachments: ['map.png'] })
  await add(there, 'walk', ['a1'])
  to.wish({ wishes: [{ at: `GET ${CHATS}/attachment/`, answer: { status: 500, body: {} } }] })
  for (let tries = 0; tries < 20; tries += 1) await assert.rejects(pull(), { status: 500 })
  assert.deepEqual(await pull(), { conversations: 1, messages: 1, waiting: 1 })
  to.wish({})
  await pull()
  assert.equal((await rows('broken')).length, 1)
})

test('a conversation that was deleted here and is back with a backup goes on as it did on My Cloud', async (t) => {
  const { here, there, from, pulled, held, add, pull, rows } = await bothWithScout(t)
  for (const side of [here, there]) await add(side, 'walk', ['a1'])
  const earlier = `${from.dataDir}-earlier`
  await from.stop()
  cpSync(from.dataDir, earlier, { recursive: true })
  await from.start()
  await here.call('DELETE', '/api/threads/walk')
  await add(there, 'walk', ['a2'])
  await pull()
  assert.equal(pulled.get('walk'), 'removed')

  await from.stop()
  rmSync(from.dataDir, { recursive: true })
  cpSync(earlier, from.dataDir, { recursive: true })
  await from.start()
  // The app started again for that.
  held.clear()
  await pull()
  assert.deepEqual(
    (await rows('walk')).map(({ id }) => id),
    ['a1', 'a2'],
  )
})

test('a pull that is cut off goes on from where it was, what was lost here since comes again, and its file names no Cloud that it can’t know', async (t) => {
  const { there, from, pulled, add, pull, last } = await bothWithScout(t)
  for (const one of ['first', 'second']) await add(there, one, ['a1'])
  from.wish({ wishes: [{ at: `POST ${CHATS}`, nth: 4, answer: { status: 503, body: { error: 'No room.' } } }] })
  await assert.rejects(pull(), { message: 'No room.', status: 503 })
  assert.deepEqual([...pulled.keys()], ['first'])
  from.wish({})
  // The power went before its row was on the disk.
  pulled.set('second', await last('second'))
  // A damaged disk lost a conversation, and not its rows.
  await from.stop()
  const db = new DatabaseSync(join(from.dataDir, 'workspace.db'))
  db.exec(`delete from records where id = 'first'`)
  db.close()
  await from.start()
  assert.deepEqual(await pull(), { conversations: 2, messages: 1, waiting: 0 })

  let written: unknown = {
    v: 1,
    clouds: {
      'https://ana.example': {
        on: true,
        pulled: { a: { after: 3, id: 'm3' }, b: 'removed', c: { after: 'x', id: '' }, 'd !': 'removed' },
      },
      'not an address': { on: true },
    },
  }
  const file: JsonFile = {
    read: () => written,
    write(value) {
      written = value
    },
  }
  const state = openMirrorState({ file })
  state.follow(['https://ana.example'], 'https://new.example')
  assert.deepEqual(written, {
    v: 1,
    clouds: { 'https://new.example': { on: true, pulled: { a: { after: 3, id: 'm3' }, b: 'removed' } } },
  })
})
