import assert from 'node:assert/strict'
import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Wish } from '../../../../server/control.ts'
import { ownerAt } from '../../../../test/support/pass-between.ts'
import { sendBetween } from '../../../../test/support/send-between.ts'
import { sendFiles } from '../carriers/bot-files.ts'
import { ITEM_CARRIERS } from '../carriers/carriers.ts'
import { sendChats } from '../carriers/chats.ts'
import { sendConversationSettings } from '../carriers/conversation-settings.ts'
import { sendMemory } from '../carriers/memory.ts'
import { countWaitingChats } from '../carriers/waiting-chats.ts'
import type { CheckStep } from './check.ts'

const carriers = {
  rows: ITEM_CARRIERS,
  connections: async () => 'PC',
  memory: sendMemory,
  files: (pass: Parameters<typeof sendFiles>[0]) => sendFiles(pass),
  chats: sendChats,
  conversationSettings: sendConversationSettings,
  chatsWaiting: countWaitingChats,
}

/** Two bots with a skill, a note, a file and conversations, moved once. */
async function moved(t: TestContext, chats = 3) {
  const two = await sendBetween(t, carriers)
  const { here, from, clock } = two
  await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout', soul: 'Look around.' })
  await here.call('POST', '/api/bots', { id: 'otto', name: 'Otto' })
  const skill = { name: 'tidy', text: 'Tidy up.', enabled: true }
  await here.call('POST', '/api/bots/scout/skill-template', skill)
  await here.call('PUT', '/api/bots/scout/memory/file', { path: 'notes.md', text: 'one\ntwo' })
  const file = join(from.dataDir, 'workspaces/scout/plan.md')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, 'the plan')
  for (let chat = 0; chat < chats; chat += 1)
    await here.call('POST', '/api/bots/scout/messages', { text: `Hello ${chat}`, threadId: `t-${chat}` })
  await clock.pass(60_000)
  const steps: CheckStep[] = []
  const program = { writes() {} }
  const send = await two.start({
    onChange({ checking }) {
      if (checking) steps.push(checking)
      program.writes()
    },
    patience: { stallMs: 600_000 },
    clock,
  })
  await send.send({ reason: 'move' })
  return { ...two, send, steps, program }
}

test('a check passes what arrived, and names each thing that didn’t with whose it is', async (t) => {
  const { send, steps, program, here, there, from, to } = await moved(t)
  const whole = await send.check()
  assert.deepEqual([whole.ok, whole.names, whole.owners], [true, {}, {}])
  assert.deepEqual(
    [...new Set(steps.map(({ step }) => step))],
    ['manifest', 'files', 'chats', 'attachments', 'credentials'],
  )
  assert.equal(send.snapshot().checking, null)

  await there.call('DELETE', '/api/bots/scout/skills/tidy')
  await there.call('PUT', '/api/bots/scout/memory/file', { path: 'notes.md', text: 'two\nthree' })
  writeFileSync(join(to.dataDir, 'workspaces/scout/plan.md'), 'another plan')
  writeFileSync(join(from.dataDir, 'workspaces/scout/later.md'), 'later')
  await here.call('PATCH', '/api/bots/otto', { title: 'Pilot' })
  const { gaps, ok, names } = await send.check()
  assert.equal(ok, false)
  assert.deepEqual(gaps.items, [{ key: 'skill:scout:tidy', kind: 'skill', label: 'tidy' }])
  assert.deepEqual(gaps.parts, [{ key: 'bot:otto', label: 'Otto', parts: ['title'] }])
  assert.deepEqual(gaps.memory, [{ bot: 'scout', path: 'notes.md' }])
  assert.deepEqual([...gaps.files].sort(), ['workspaces/scout/later.md', 'workspaces/scout/plan.md'])
  assert.equal(names.scout, 'Scout')
  await send.send({ reason: 'move' })
  const { gaps: left } = await send.check()
  assert.deepEqual([left.parts, left.memory, left.files], [[], [], []])

  program.writes = () => appendFileSync(join(from.dataDir, 'workspaces/scout/later.md'), 'GET /\n')
  await send.send({ reason: 'move' })
  const { gaps: written } = await send.check()
  assert.deepEqual(written.files, [], 'a log that a program goes on writing to counts as it was a moment ago')
})

test('an attachment that is gone here, or that the Cloud never takes, keeps no move from ending', async (t) => {
  const { send, here, from, to, clock } = await moved(t)
  const attach = async () => {
    const { body } = await here.upload('/api/attachments', Buffer.from('a picture'), 'image/png')
    return (body as { path: string }).path.replace('attachments/', '')
  }
  const [gone, big, late] = [await attach(), await attach(), await attach()]
  await here.call('POST', '/api/bots/scout/messages', { text: 'Look', attachments: [gone, big, late] })
  await clock.pass(5_000)
  rmSync(join(from.dataDir, 'attachments', gone))
  const at = 'POST /api/cloud-send/chats/attachment/'
  const wishes = [
    { at: `${at}${big}`, answer: { status: 413 } },
    { at: `${at}${late}`, times: 1, answer: { status: 507 } },
  ]
  to.wish({ wishes } as Parameters<typeof to.wish>[0])
  await send.send({ reason: 'move' })
  const first = await send.check()
  assert.deepEqual([first.ok, first.attachments, first.tooBig], [false, [late], [big]])
  await send.send({ reason: 'move' })
  const { ok, tooBig } = await send.check()
  assert.deepEqual([ok, tooBig], [true, [big]])
})

test('rows that a Cloud lost are found by their ids, also in the middle, and go again with the next pass', async (t) => {
  const { send, to, world, here } = await moved(t)
  const store = to.dataDir
  const { DatabaseSync } = await import('node:sqlite')
  const ids = async (place: typeof here) => {
    const { body } = await place.call('GET', '/api/threads/t-1/messages')
    return (body as { messages: { id: string }[] }).messages.map(({ id }) => id)
  }
  await send.check()
  for (const lost of ['number = 1', 'true']) {
    await to.stop()
    const db = new DatabaseSync(join(store, 'workspace.db'))
    db.exec(`delete from lines where line = 'chat:t-1' and ${lost}`)
    db.close()
    await to.start()
    const short = await send.check()
    const [verdict] = short.chats.filter(({ missing }) => missing > 0)
    assert.deepEqual([verdict?.threadId, verdict?.path, short.owners['t-1']], ['t-1', 'broken', 'scout'], lost)
    await send.send({ reason: 'move' })
    assert.equal((await send.check()).ok, true, lost)
    assert.deepEqual(await ids(await ownerAt(world, to)), await ids(here))
  }
})

test('a check is patient with a slow Cloud, asks for less where it was too much, and goes on where it was cut off', async (t) => {
  const { send, here, to, clock, steps } = await moved(t, 9)
  const verify = 'POST /api/cloud-send/chats/verify'
  const checkWith = async (...wishes: Partial<Wish>[]) => {
    to.wish({ wishes } as Parameters<typeof to.wish>[0])
    const before = to.asked().length
    const checking = send.check().then(
      ({ ok }) => ok,
      (error) => [error.code, error.progressed, error.message],
    )
    for (let minute = 0; minute < 25; minute += 1) await clock.pass(60_000)
    const asked = to
      .asked()
      .slice(before)
      .filter(({ url }) => url.endsWith('/chats/verify'))
    return [await checking, asked.length]
  }
  const failing = (status: number, times: number) => ({ at: verify, times, answer: { status } })
  assert.deepEqual(await checkWith(failing(503, 2)), [true, 3], 'a restart is waited out, nothing is split')
  assert.ok(steps.some(({ until }) => until !== undefined))
  assert.ok(steps.filter(({ step }) => step === 'chats').length < 9, 'pages hear of several conversations at once')
  assert.deepEqual(await checkWith(), [true, 0], 'what was found whole isn’t asked about again')
  for (const chat of [1, 2, 3, 4])
    await here.call('POST', '/api/bots/scout/messages', { text: 'More', threadId: `t-${chat}` })
  await clock.pass(60_000)
  await send.send({ reason: 'move' })
  assert.deepEqual(await checkWith(failing(504, 1)), [true, 3], 'what was too much for one request goes in two')
  const [failed] = await checkWith({ at: 'GET /api/cloud-send/files', answer: { status: 503 } })
  assert.deepEqual(failed, [
    'unreachable',
    false,
    'My Cloud did not answer for 9 min (My Cloud did not list its files.).',
  ])
})
