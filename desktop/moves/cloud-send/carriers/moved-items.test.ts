import assert from 'node:assert/strict'
import { test } from 'node:test'
import { passBetween } from '../../../../test/support/pass-between.ts'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { PlanRow, SendItem } from '../kinds.ts'
import { sendConversationSettings } from './conversation-settings.ts'
import { sendMemory } from './memory.ts'
import { sendMoveFields } from './move-fields.ts'
import { sendMovedItem } from './moved-items.ts'

const KIND = '/api/cloud-send/kind'
const rowOf = (key: string, more: Partial<PlanRow> = {}): PlanRow => ({
  key,
  kind: key.slice(0, key.indexOf(':')) as PlanRow['kind'],
  label: key,
  state: 'only-here',
  ...more,
})
const copyAt = async (place: OwnerSession, key: string) => {
  const { body } = await place.call('GET', `${KIND}?key=${encodeURIComponent(key)}`)
  return body as { record: Record<string, unknown>; runs?: { id: string }[] }
}

/** Both places have the bot b1. */
async function withBot(t: Parameters<typeof passBetween>[0]) {
  const two = await passBetween(t)
  for (const place of [two.here, two.there]) await place.call('POST', '/api/bots', { id: 'b1', name: 'Scout' })
  const put = async (place: OwnerSession, key: string, record: object, runs: object[] = []) => {
    const about = { botId: 'b1', title: 'Daily', prompt: 'Look', enabled: true, changedAt: 1, ...record }
    assert.equal((await place.call('PUT', KIND, { v: 1, key, record: about, runs })).status, 200)
  }
  return { ...two, put }
}

test('what only a move carries arrives whole, automations switched off, and it is known which were on', async (t) => {
  const { here, there, put, pass, record } = await withBot(t)
  await here.call('POST', '/api/routines', { id: 'r1', botId: 'b1', title: 'Daily', prompt: 'Look', every: 60_000 })
  await put(here, 'call:c1', { every: 60_000 })
  await here.call('PATCH', '/api/calendar-calls/c1')
  await put(here, 'webhook:w1', {})
  await put(here, 'app-event:e1', {})
  await put(here, 'imported-skill:tidy', { text: 'Tidy up.' })
  const one = await pass()
  for (const key of ['routine:r1', 'call:c1', 'webhook:w1', 'app-event:e1', 'imported-skill:tidy']) {
    await sendMovedItem(one, rowOf(key))
  }

  assert.equal(one.result.moved, 5)
  assert.partialDeepStrictEqual(await copyAt(there, 'routine:r1'), { record: { enabled: false, every: 60_000 } })
  assert.partialDeepStrictEqual(await copyAt(there, 'imported-skill:tidy'), { record: { text: 'Tidy up.' } })
  assert.deepEqual(Object.fromEntries(record.all('on')), {
    'routine:r1': true,
    'call:c1': true,
    'webhook:w1': false,
    'app-event:e1': false,
  })
  // This computer goes on collecting it until the move switches.
  assert.equal((await copyAt(here, 'app-event:e1')).record.title, 'Daily')
  assert.deepEqual([...record.all('handedEvents').keys()], ['app-event:e1'])
})

test('of a routine that changed on both sides the later definition stands, and the runs of both', async (t) => {
  const cases: [mine: number, theirs: number, row: Partial<PlanRow>, stands: string][] = [
    [5, 3, { parts: ['def', 'runs'], newer: true }, 'mine'],
    [3, 5, { parts: ['def', 'runs'], newer: true }, 'theirs'],
    [3, 3, { parts: ['def', 'runs'], newer: true }, 'theirs'],
    [3, 5, { parts: ['def'] }, 'mine'],
    [5, 3, { parts: ['runs'] }, 'theirs'],
  ]
  const { here, there, put, pass, to } = await withBot(t)
  const items = (def: string) => {
    const item: SendItem = { key: 'routine:r1', kind: 'routine', label: 'Daily', parts: new Map([['def', def]]) }
    return new Map([[item.key, item]])
  }
  for (const [mine, theirs, row, stands] of cases) {
    await put(here, 'routine:r1', { title: 'mine', changedAt: mine }, [{ id: 'run-here', endedAt: 1 }])
    await put(there, 'routine:r1', { title: 'theirs', changedAt: theirs }, [{ id: 'run-there', endedAt: 1 }])
    const one = await pass({ here: items('a'), there: items('b') })
    await sendMovedItem(one, rowOf('routine:r1', { state: 'to-update', ...row }))
    const { record, runs } = await copyAt(there, 'routine:r1')
    assert.deepEqual([record.title, runs?.map(({ id }) => id)], [stands, ['run-there', 'run-here']])
  }

  to.wish({ wishes: [{ at: `GET ${KIND}`, answer: { status: 500 } }] })
  const unread = sendMovedItem(
    await pass({ here: items('a'), there: items('b') }),
    rowOf('routine:r1', { parts: ['runs'] }),
  )
  await assert.rejects(unread, { message: /copy of this routine could not be read, so it was left as it is/ })
})

test('only the Cloud’s own word makes a refusal final', async (t) => {
  const { put, here, to, pass } = await withBot(t)
  await put(here, 'webhook:w1', {})
  const cases: [answer: { status: number; body?: object } | { proxy: number }, message: string, final: boolean][] = [
    [{ status: 409, body: { error: 'No room.', final: true } }, 'My Cloud said: No room.', true],
    [{ status: 409, body: { error: 'busy' } }, 'My Cloud said: busy', false],
    [{ status: 400 }, 'My Cloud could not take it.', true],
    [{ proxy: 400 }, 'My Cloud could not take it.', false],
    [{ proxy: 403 }, 'My Cloud could not take it.', false],
    [{ proxy: 200 }, 'My Cloud could not take it.', false],
  ]
  for (const [answer, message, final] of cases) {
    to.wish({ wishes: [{ at: `PUT ${KIND}`, answer }] })
    await assert.rejects(sendMovedItem(await pass(), rowOf('webhook:w1')), { message, final })
  }
  await assert.rejects(
    sendMovedItem(await pass({ source: { ...(await pass()).source, json: async () => ({}) } }), rowOf('webhook:w1')),
    {
      message: 'It could not be read on this computer.',
    },
  )
})

test('a bot’s own move fields are set there, and those that it lacks here are cleared', async (t) => {
  const { here, there, to, pass } = await withBot(t)
  await here.call('PATCH', '/api/bots/b1', { pinned: true, hidden: true })
  await there.call('PATCH', '/api/bots/b1', { fallback: 'old', hidden: false })
  assert.equal(await sendMoveFields(await pass(), 'b1', ['name', 'pinned', 'fallback']), undefined)
  const { record } = await copyAt(there, 'bot:b1')
  assert.deepEqual([record.pinned, record.fallback, record.hidden], [true, undefined, false])

  const asked = to.asked().length
  assert.equal(await sendMoveFields(await pass(), 'b1', ['name']), undefined)
  assert.equal(
    to
      .asked()
      .slice(asked)
      .filter(({ method }) => method === 'PUT').length,
    0,
  )
  to.wish({ wishes: [{ at: `PUT ${KIND}`, answer: { status: 409 } }] })
  assert.equal((await sendMoveFields(await pass(), 'b1', ['pinned']))?.status, 409)
})

test('memories are added to those on the Cloud, and one that fails keeps no other from going', async (t) => {
  const { here, there, to, pass } = await withBot(t)
  for (const place of [here, there]) await place.call('POST', '/api/bots', { id: 'b2', name: 'Other' })
  const memory = '/api/cloud-send/memory'
  const note = (text: string) => ({ v: 1, bot: 'b1', files: [{ path: 'n.md', text }], journal: [{ id: text }] })
  await here.call('POST', memory, note('mine'))
  await here.call('POST', memory, { v: 1, bot: 'b2', files: [{ path: 'long.md', text: 'x'.repeat(60_000) }] })
  await there.call('POST', memory, note('theirs'))
  await there.call('POST', memory, { v: 1, bot: 'b2', files: [{ path: 'long.md', text: 'y'.repeat(60_000) }] })
  const learned = (...facts: string[]) => ({ learned: facts, removed: [] })
  await here.call('POST', memory, { v: 1, about: learned('likes tea'), teams: [{ section: 'Work', memory: ['a'] }] })
  // Written, and taken out, in many years.
  const years = { path: 'years.md', text: 'Look. '.repeat(20_000) }
  await here.call('PUT', '/api/bots/b1/memory/file', years)
  const days = Array.from({ length: 600 }, (_, at) => ({ id: `day ${at}` }))
  await here.call('POST', memory, { v: 1, bot: 'b2', journal: days })
  const removed = Array.from({ length: 500 }, (_, at) => `liked tea in ${1900 + at}`)
  await there.call('POST', memory, { v: 1, about: { learned: [], removed } })

  const first = await pass()
  const before = to.asked().length
  await sendMemory(first)
  assert.equal(first.result.memory, 5 + days.length)
  const requests = to.asked().slice(before)
  assert.equal(requests.length, 4, 'in one request, a journal of years would take longer than that may last')
  assert.partialDeepStrictEqual((await there.call('GET', `${memory}?bot=b2`)).body, { journal: days })
  assert.deepEqual(first.result.failed, [
    {
      key: 'memory:b2',
      kind: 'memory',
      label: 'Other',
      error: "My Cloud could not keep some of this bot's memory notes: they are too long.",
      final: true,
    },
  ])
  assert.partialDeepStrictEqual((await there.call('GET', `${memory}?bot=b1`)).body, {
    files: [{ path: 'n.md', text: 'theirs\nmine' }, years],
    journal: [{ id: 'theirs' }, { id: 'mine' }],
  })
  assert.partialDeepStrictEqual((await there.call('GET', memory)).body, { about: learned('likes tea') })

  for (const [place, line] of [[here, 'mine'] as const, [there, 'theirs'] as const])
    await place.call('PUT', '/api/bots/b1/memory/file', { path: 'years.md', text: `${years.text}\n${line}` })
  to.wish({
    wishes: [
      { at: `POST ${memory}`, times: 1, fate: 'lost' },
      { at: `POST ${memory}`, nth: 4, answer: { status: 507, body: {} } },
    ],
  })
  const second = await pass()
  await sendMemory(second)
  assert.deepEqual(
    second.result.failed.map(({ key, label, final }) => [key, label, final]),
    [
      ['memory:b1', 'Scout', undefined],
      ['memory:b2', 'Other', true],
      ['memory:shared', 'About me and teams', undefined],
    ],
  )
  const { text } = Object((await there.call('GET', '/api/bots/b1/memory/file?path=years.md')).body)
  assert.equal(text, `${years.text}\ntheirs\nmine`)
})

test('only conversations that lack a setting on the Cloud get theirs, five hundred at a time', async (t) => {
  const { from, to, pass } = await withBot(t)
  const chats = (count: number, settings: (at: number) => object | undefined) => ({
    conversations: Array.from({ length: count }, (_, at) => ({ threadId: `t${at}`, settings: settings(at) })),
  })
  const listing = (body: object) => ({ at: 'GET /api/cloud-send/chats', answer: { status: 200, body } })
  from.wish({ wishes: [listing(chats(1_003, () => ({ snoozedUntil: 5 })))] })
  const set = { at: 'POST /api/cloud-send/chats/settings', answer: { status: 200, body: { changed: 3 } } }
  to.wish({ wishes: [listing(chats(1_002, (at) => (at ? undefined : { snoozedUntil: 4 }))), set] })
  const one = await pass()
  const before = to.asked().length
  await sendConversationSettings(one)
  assert.equal(one.result.conversationSettings, 9)
  assert.equal(to.asked().slice(before).length, 4)

  to.wish({ wishes: [{ at: 'GET /api/cloud-send/chats', answer: { proxy: 200 } }] })
  await assert.rejects(sendConversationSettings(await pass()), { message: 'My Cloud did not list its conversations.' })
})
