import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sendBetween } from '../../../test/support/send-between.ts'
import { BOT_PARTS } from './kinds.ts'
import type { Carriers, Carry } from './pass.ts'

const none = async () => {}
const bot: Carry = async (pass, { key, id = '', state, parts = Object.keys(BOT_PARTS) }) => {
  const mine = (await pass.bots()).get(id)
  if (!mine) throw new Error('gone')
  if (state === 'only-here') {
    pass.making(key)
    await pass.session.call('POST', '/api/bots', { id, threadId: mine.threadId, name: mine.name })
    pass.made(key)
  }
  pass.begin(key, parts)
  const fields = parts.flatMap((part) => [...BOT_PARTS[part as keyof typeof BOT_PARTS]])
  await pass.session.call(
    'PATCH',
    `/api/bots/${id}`,
    Object.fromEntries(fields.filter((field) => mine[field] !== undefined).map((field) => [field, mine[field]])),
  )
  pass.done(key, { parts })
  pass.result.bots.push(mine.name)
}
const carriers: Carriers = {
  rows: { bot } as unknown as Carriers['rows'],
  connections: async () => 'PC',
  memory: none,
  files: none,
  chats: none,
  conversationSettings: none,
  chatsWaiting: async () => 0,
}

test('a move carries what waits, and what changed here later, but never over what the Cloud changed itself', async (t) => {
  const { here, there, start } = await sendBetween(t, carriers)
  await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout', soul: 'Look around.', title: 'Guide' })
  assert.ok((await (await start()).send({ reason: 'move' })).result.bots.includes('Scout'))

  await here.call('PATCH', '/api/bots/scout', { soul: 'Look far.', title: 'Guide here' })
  await there.call('PATCH', '/api/bots/scout', { title: 'Guide there' })
  const again = await start()
  await again.send({ reason: 'move' })
  const { bots } = (await there.call('GET', '/api/bots')).body as { bots: { id: string }[] }
  const { soul, title } = Object(bots.find(({ id }) => id === 'scout'))
  assert.deepEqual({ soul, title }, { soul: 'Look far.', title: 'Guide there' })
  assert.equal(again.snapshot().rows.find(({ key }) => key === 'bot:scout')?.state, 'on-both')
})
