import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { contentOf } from '../../../../server/workspace/content.ts'
import { passBetween } from '../../../../test/support/pass-between.ts'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { Pass } from '../pass.ts'
import { CHAT_CARRIERS } from './carriers.ts'

interface Sent {
  readonly threadId: string
  readonly sent: boolean
  readonly rows: readonly { id: string }[]
}

/** Both places have the bot b1, who answers here. */
async function withChats(t: TestContext) {
  const two = await passBetween(t)
  for (const place of [two.here, two.there]) await place.call('POST', '/api/bots', { id: 'b1', name: 'Scout' })
  const say = async (threadId: string, text = 'Hello', more: object = {}) => {
    const { status } = await two.here.call('POST', '/api/bots/b1/messages', { text, threadId, ...more })
    assert.equal(status, 200)
  }
  /** One pass, and what it posted: for each request, the conversations with the rows of each, and whether it went before. */
  const go = async (given: Partial<Pass> = {}) => {
    const posted: string[][] = []
    const session: OwnerSession = {
      ...two.there,
      call(method, route, body, options) {
        const said = ({ threadId, sent, rows }: Sent) => `${threadId} ${rows.length}${sent ? ' more' : ''}`
        if (route === '/api/cloud-send/chats') posted.push((body as { conversations: Sent[] }).conversations.map(said))
        return two.there.call(method, route, body, options)
      },
    }
    const pass = await two.pass({ session, ...given })
    const failure = await CHAT_CARRIERS.chats(pass).catch((error: Error) => error.message)
    return { ...pass.result, posted, steps: pass.steps, failure }
  }
  const ids = (place: 'from' | 'to', threadId: string) =>
    (contentOf(two[place].dataDir).lines[`chat:${threadId}`] ?? []).map(({ id }: { id: string }) => id)
  const isSame = (...threads: string[]) => {
    for (const one of threads) assert.deepEqual(ids('to', one), ids('from', one))
  }
  return { ...two, say, go, ids, isSame }
}

test('conversations go row by row, each once, and one that a bot is answering in goes when it has', async (t) => {
  const { say, go, clock, isSame, there, ids, record } = await withChats(t)
  await say('one')
  await say('two')
  await clock.pass(5_000)
  await say('three', 'wait 60')
  const first = await go()
  assert.deepEqual(first.steps, [
    [0, 2],
    [1, 2],
    [2, 2],
  ])
  assert.deepEqual(first.posted, [['one 2', 'two 2']])
  assert.deepEqual(first.chats, { conversations: 2, messages: 4, left: 1 })
  isSame('one', 'two')

  await say('one', 'And now?')
  await clock.pass(70_000)
  assert.deepEqual((await go()).posted, [['one 2 more', 'three 2']])
  isSame('one', 'two', 'three')
  assert.deepEqual((await go()).posted, [])
  // The row that went last isn't there any more: a backup was restored here.
  record.put('chats', 'one', { after: 4, id: 'elsewhere' })
  assert.deepEqual((await go()).posted, [['one 4']])
  isSame('one')

  // What the person removed there stays removed.
  await there.call('DELETE', '/api/threads/two')
  await say('two', 'Still there?')
  await clock.pass(5_000)
  const gone = await go()
  assert.deepEqual([gone.posted, gone.chats?.left], [[['two 2 more']], 0])
  await say('two', 'Hello?')
  await clock.pass(5_000)
  assert.deepEqual((await go()).posted, [])
  assert.deepEqual(ids('to', 'two'), [])
})

test('a long conversation goes in several requests; a lost answer costs no row and brings none twice', async (t) => {
  const { say, go, clock, to, isSame } = await withChats(t)
  await say('first')
  for (let row = 0; row < 8; row += 1) {
    await say('long', `${row}`.repeat(300 * 1024))
    await clock.pass(5_000)
  }
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/chats', nth: 2, times: 1, fate: 'lost' }] })
  const cut = await go()
  assert.equal(cut.failure, 'fetch failed')
  assert.deepEqual(cut.posted, [['first 2', ...Array(13).fill('long 1')], Array(3).fill('long 1 more')])
  assert.deepEqual((await go()).posted, [Array(3).fill('long 1 more')])
  isSame('first', 'long')
})

test('what the Cloud doesn’t take yet holds the rest of its conversation, and goes again from there', async (t) => {
  const { say, go, clock, to, isSame, record } = await withChats(t)
  for (const text of ['a', 'b', 'c', 'd', 'e', 'f', 'g']) {
    await say('long', text.repeat(300 * 1024))
    await clock.pass(5_000)
  }
  const refused = { status: 200, body: { accepted: [], removed: ['long'], conversations: 0, messages: 0 } }
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/chats', times: 1, answer: refused }] })
  const first = await go()
  assert.deepEqual([first.posted, first.chats?.left], [[Array(13).fill('long 1')], 1])
  assert.deepEqual((await go()).posted, [Array(13).fill('long 1'), ['long 1 more']])
  isSame('long')

  // A check found the Cloud without it, so that it goes once more from its first row.
  record.put('shortChats', 'long', true)
  assert.deepEqual((await go()).posted, [Array(13).fill('long 1 more'), ['long 1 more']])
  assert.deepEqual((await go()).posted, [])
})

test('rows that wait in a request aren’t skipped when the conversation ends with nothing to send', async (t) => {
  const { say, go, clock, to, pass, record } = await withChats(t)
  await say('one')
  await clock.pass(5_000)
  const { source } = await pass()
  const json = async (route: string) => {
    const page = (await source.json(route)) as { rows: unknown[]; last: number; lastId: string }
    if (!route.includes('chats/rows')) return page
    return page.rows.length ? { ...page, more: true } : { ...page, last: 7, lastId: 'hidden', more: false }
  }
  to.wish({ wishes: [{ at: 'POST /api/cloud-send/chats', times: 1, answer: { status: 503 } }] })
  await go({ source: { ...source, json } })
  assert.equal(record.get('chats', 'one'), undefined)
  await go({ source: { ...source, json } })
  assert.deepEqual(record.get('chats', 'one'), { after: 7, id: 'hidden' })
})

test('a room goes with its members, and once even without a row; nobody’s room stays', async (t) => {
  const { here, there, go, clock, isSame } = await withChats(t)
  const room = async (id: string, members: string[]) => {
    const { body } = await here.call('POST', '/api/groups', { id, name: id, members })
    return (body as { group: { threadId: string } }).group.threadId
  }
  const [talk, quiet] = [await room('talk', ['b1']), await room('quiet', ['b1'])]
  await room('nobody', [])
  await here.call('POST', '/api/groups/talk/messages', { text: 'Hello all' })
  await clock.pass(5_000)
  assert.deepEqual((await go()).posted, [[`${talk} 2`, `${quiet} 0`]])
  assert.deepEqual((await go()).posted, [])
  isSame(talk)
  const { groups } = (await there.call('GET', '/api/bots')).body as { groups: { id: string; members: string[] }[] }
  assert.deepEqual(
    groups.map(({ id, members }) => [id, members]),
    [
      ['talk', ['b1']],
      ['quiet', ['b1']],
    ],
  )
})

test('an attachment that finds no room keeps no chat from going, and follows once a check missed it', async (t) => {
  const { here, to, say, go, clock, record } = await withChats(t)
  const attach = async () => {
    const { body } = await here.upload('/api/attachments', Buffer.from('a picture'), 'image/png')
    return (body as { path: string }).path.replace('attachments/', '')
  }
  const names = [await attach(), await attach(), await attach()]
  await say('one', 'Look', { attachments: names })
  await clock.pass(5_000)
  const at = 'POST /api/cloud-send/chats/attachment/'
  to.wish({ wishes: [507, 413].map((status, nth) => ({ at, nth: nth + 1, times: 1, answer: { status } })) })
  const { failed, chats } = await go()
  assert.deepEqual(
    failed.map(({ key, final }) => [key, final]),
    [
      [`attachment:${names[0]}`, undefined],
      [`attachment:${names[1]}`, true],
    ],
  )
  assert.equal(chats?.messages, 2)
  const arrived = () => names.map((name) => `attachments/${name}` in contentOf(to.dataDir).files)
  assert.deepEqual(arrived(), [false, false, true])
  const uploads = () => to.asked().filter(({ url }) => url.includes('/chats/attachment/')).length
  const before = uploads()
  assert.deepEqual(
    (await go()).failed.map(({ key }) => key),
    [`attachment:${names[1]}`],
    'the person still reads of it',
  )
  assert.equal(uploads(), before, 'it is never sent in vain again')
  for (const name of names) record.put('missingAttachments', name, true)
  assert.deepEqual((await go()).failed, [])
  assert.deepEqual(arrived(), [true, true, true])
  assert.equal(record.all('missingAttachments').size, 0)
})

test('an attachment that its own side didn’t hand over goes with the next pass', async (t) => {
  const { here, from, to, say, go, clock } = await withChats(t)
  const { body } = await here.upload('/api/attachments', Buffer.from('a picture'), 'image/png')
  const { path } = body as { path: string }
  await say('one', 'Look', { attachments: [path.replace('attachments/', '')] })
  await clock.pass(5_000)
  from.wish({ wishes: [{ at: 'GET /api/cloud-send/chats/attachment', times: 1, answer: { proxy: 404 } }] })
  const { failed, chats } = await go()
  assert.deepEqual([failed.length, failed[0]?.final, chats?.messages], [1, undefined, 2])
  assert.deepEqual((await go()).failed, [])
  assert.ok(path in contentOf(to.dataDir).files)
})

test('the Cloud hears once which rows it held before are the person’s', async (t) => {
  const { here, there, to, say, go, clock, record } = await withChats(t)
  const line = { text: 'From before', threadId: 'old', sendId: 'm1' }
  for (const place of [here, there]) await place.call('POST', '/api/bots/b1/messages', line)
  await clock.pass(5_000)
  record.put('chats', 'old', { after: 2, id: 'm1-answer' })
  await say('new')
  await clock.pass(5_000)
  assert.deepEqual((await go({ move: false })).posted, [['new 2']])
  const owned = () => contentOf(to.dataDir).lines['chat:old']?.map(({ owned }: { owned?: boolean }) => owned)
  assert.deepEqual(owned(), [undefined, undefined])
  const since = to.asked().length
  await go()
  await go()
  assert.deepEqual(owned(), [true, true])
  const told = to.asked().slice(since)
  assert.equal(told.filter(({ url }) => url.endsWith('/chats/owner')).length, 1)
})
