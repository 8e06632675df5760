import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sendBetween } from '../../../test/support/send-between.ts'
import { createCarriers } from '../cloud-send/carriers/carriers.ts'
import { deliverInbox } from './deliver-inbox.ts'

const LEASE = '/api/home-lease'

test('what is written on My Cloud’s page is answered here, once and in its order', async (t) => {
  const { here, there, from, to, clock } = await sendBetween(t, createCarriers())
  for (const side of [here, there]) await side.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  const log: string[] = []
  const deliver = (wait = false) =>
    deliverInbox({
      session: there,
      local: { call: here.call, upload: (route, bytes) => here.upload(route, bytes, 'application/octet-stream') },
      holder: 'laptop',
      wait,
      log: (line) => log.push(line),
    })
  const write = (sendId: string, more = {}) =>
    there.call('POST', '/api/bots/scout/messages', { text: sendId, sendId, threadId: 'trip', ...more })
  const rows = async (side = here, thread = 'trip') => {
    const { body } = await side.call('GET', `/api/threads/${thread}/messages`)
    return (Object(body).messages ?? []).map(({ id }: { id: string }) => id)
  }

  assert.deepEqual(await deliver(), { held: false, delivered: 0, waiting: 0 })
  await there.call('POST', LEASE, { v: 1, holder: 'laptop', computer: 'Laptop', routines: {}, inbox: true })
  const listening = deliver(true)
  await there.upload('/api/cloud-send/chats/attachment/map.txt', new Uint8Array([1]), 'application/octet-stream')
  await write('map', { attachments: [`${to.dataDir}/attachments/map.txt`] })
  assert.equal((await listening).delivered, 1)
  const { body } = await here.call('GET', '/api/cloud-send/chats/rows?thread=trip&after=0&id=')
  assert.deepEqual(Object(body).rows[0].attachments, [`${from.dataDir}/attachments/map.txt`])
  assert.equal((await here.fetch('/api/cloud-send/chats/attachment/map.txt')).status, 200)

  // This computer's server has only just started, and knows nobody yet.
  from.wish({ wishes: [{ at: 'POST /api/bots/scout/messages', times: 1, answer: { status: 401, body: {} } }] })
  await write('send-it')
  await write('no-dont')
  await write('elsewhere', { threadId: 'other' })
  assert.deepEqual(await deliver(), { held: true, delivered: 1, waiting: 2 })
  // Both were taken, and My Cloud never heard it.
  to.wish({ wishes: [{ at: `POST ${LEASE}/inbox`, times: 1, answer: { status: 503 } }] })
  await assert.rejects(deliver(), { message: 'My Cloud did not hear what this computer sent.' })
  assert.equal((await deliver()).delivered, 2)
  await clock.pass(10_000)
  assert.deepEqual(
    (await rows()).filter((id: string) => !id.endsWith('-answer')),
    ['map', 'send-it', 'no-dont'],
  )
  assert.deepEqual(await rows(there, 'other'), ['elsewhere'], 'nobody answers there what is answered here')

  from.wish({
    wishes: [{ at: 'POST /api/bots/scout/messages', answer: { status: 404, body: { error: 'No such bot.' } } }],
  })
  await write('refused')
  const entries = [{ id: 'x', at: 1, path: '/api/bots/scout', body: { name: 'Mallory' } }]
  const said = { dataDir: `${'/'.repeat(300_000)}x`, entries }
  to.wish({ wishes: [{ at: `GET ${LEASE}/inbox`, nth: 2, times: 1, answer: { status: 200, body: said } }] })
  assert.equal((await deliver()).delivered, 1)
  assert.equal((await deliver()).delivered, 1)
  assert.ok(!from.asked().some(({ url }) => url === '/api/bots/scout'))
  assert.deepEqual(log, [
    'home mirror: this computer refused something written on My Cloud (No such bot.)',
    'home mirror: something written on My Cloud was not for a conversation (/api/bots/scout); left out',
  ])

  await write('left')
  await clock.pass(130_000)
  assert.deepEqual((await rows(there)).slice(-2), ['left', 'left-answer'])
})
