import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { contentOf } from '../../../server/workspace/content.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'
import { sendBetween } from '../../../test/support/send-between.ts'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { createCarriers } from './carriers/carriers.ts'
import { sendNotice } from './notice.ts'
import { createSource } from './source.ts'

/** A place with the bot Scout, and a Cloud that it sends to. */
async function withScout(t: TestContext) {
  const two = await sendBetween(t, createCarriers())
  await two.here.call('POST', '/api/bots', { id: 'scout', name: 'Scout', soul: 'Look around.', title: 'Guide' })
  return {
    ...two,
    scout: () => Object(contentOf(two.to.dataDir).records['bot scout']),
    /** What the Cloud was asked, without signing in and out. */
    asked: (since = 0) =>
      two.to
        .asked()
        .slice(since)
        .filter(({ url }) => !url.startsWith('/api/auth/'))
        .map(({ method, url }) => `${method} ${url}`),
  }
}
const refusing = (at: string, status: number, body: object) => ({ wishes: [{ at, answer: { status, body } }] })

test('what changed here goes again, but never over what the Cloud changed itself', async (t) => {
  const { here, there, start, scout } = await withScout(t)
  await (await start()).send({ reason: 'move' })
  await here.call('PATCH', '/api/bots/scout', { soul: 'Look far.', title: 'Guide here' })
  await there.call('PATCH', '/api/bots/scout', { title: 'Guide there' })
  const again = await start()
  await again.send({ reason: 'move' })
  assert.partialDeepStrictEqual(scout(), { soul: 'Look far.', title: 'Guide there' })
  assert.equal(again.snapshot().rows.find(({ key }) => key === 'bot:scout')?.state, 'on-both')
})

test('nothing counts as removed on a Cloud that doesn’t say in the end what it has, or is looked at meanwhile', async (t) => {
  const { here, there, from, to, clock, start } = await withScout(t)
  let readings = 0
  const proxy = { status: 200, ok: false, own: false, body: null }
  const session: OwnerSession = {
    ...there,
    async call(method, route, ...rest) {
      if (route === '/api/cloud-send?move=1') readings += 1
      return readings === 2 ? proxy : there.call(method, route, ...rest)
    },
  }
  const { send, snapshot, compare } = await start({ open: async () => ({ ...session, close: async () => {} }) })
  const { result } = await send({ reason: 'move' })
  assert.ok(result.bots.includes('Scout'))
  assert.deepEqual([snapshot().cloud, snapshot().rows], ['unreachable', []])

  // The Cloud told this look what it has before the next bot came; this computer's server is slower.
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno', soul: 'Cook.' })
  from.wish({ wishes: [{ at: 'GET /api/cloud-send', times: 1, after: 1 }] })
  const look = compare()
  await clock.pass(0)
  await send({ reason: 'move' })
  await clock.pass(1)
  await look

  for (const id of ['scout', 'juno']) await here.call('PATCH', `/api/bots/${id}`, { soul: 'Look far.' })
  await send({ reason: 'move' })
  const { records } = contentOf(to.dataDir)
  assert.deepEqual(
    ['scout', 'juno'].map((id) => Object(records[`bot ${id}`]).soul),
    ['Look far.', 'Look far.'],
  )
})

test('a send that stops as a whole says why, and the one that waited for it does what it was asked', async (t) => {
  const { start, world, to, here, asked } = await withScout(t)
  const order: string[] = []
  let fails = false
  const open = async (): Promise<OwnerSession> => {
    if (fails) throw new Error('Too many connection links.\n Wait a few minutes and try again.')
    const session = await ownerAt(world, to)
    order.push('open')
    return { ...session, close: async () => void order.push('close') }
  }
  const { send, snapshot } = await start({ open })
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  const first = send({ keys: ['bot:scout'], reason: 'menu' })
  const second = send({ keys: ['bot:juno'] })
  assert.deepEqual((await first).result.bots, ['Scout'])
  assert.deepEqual((await second).result.bots, ['Juno'])
  assert.deepEqual(order, ['open', 'close', 'open', 'close'])
  // An ordinary send asks nobody whether it takes a move.
  assert.ok(!asked().some((one) => one.includes('.well-known') || one.includes('cloud-connections')))
  assert.deepEqual([snapshot().whole, snapshot().arrived.bots], [null, 2])

  fails = true
  const words = 'Too many connection links. Wait a few minutes and try again.'
  await assert.rejects(send({ reason: 'my-cloud' }), { code: 'session', message: words })
  const { last, whole } = sendNotice(snapshot())
  assert.deepEqual([last?.error, last?.failed, last?.seen, whole?.error], [words, 0, false, words])
  assert.equal(snapshot().arrived.bots, 2)
})

test('a move touches no Cloud that is too old for it, and none that has gone silent', async (t) => {
  const { to, here, start, asked } = await withScout(t)
  const { send } = await start()
  const move = () => send({ reason: 'move', final: true })
  const outdated = { code: 'outdated', message: /^My Cloud is updating/ }
  to.wish(refusing('GET /.well-known', 200, { capabilities: {} }))
  await assert.rejects(move(), outdated)
  to.wish(refusing('GET /api/cloud-send', 404, {}))
  await assert.rejects(move(), outdated)
  // A proxy's page says nothing of the Cloud's age.
  to.wish({ wishes: [{ at: 'GET /api/cloud-send', answer: { proxy: 404 } }] })
  await assert.rejects(move(), { code: 'unreachable' })
  const error = 'Nothing personal comes into Acme.'
  const named = { error, errorKey: 'serverError.team.personalMove', errorParams: { team: 'Acme', bad: {} } }
  to.wish(refusing('GET /api/cloud-send', 403, named))
  await assert.rejects(move(), { message: error, errorKey: named.errorKey, errorParams: { team: 'Acme' } })
  assert.ok(asked().every((one) => one.startsWith('GET ')))

  for (let at = 0; at < 20; at += 1) await here.call('POST', '/api/bots', { id: `b${at}`, name: `Bot ${at}` })
  const since = to.asked().length
  to.wish({
    wishes: [
      { at: 'POST /api/bots', answer: { proxy: 504 } },
      { at: 'GET /.well-known', nth: 2, answer: { proxy: 504 } },
    ],
  })
  await assert.rejects(move(), { code: 'unreachable' })
  // The other bots wait for no answer.
  const posted = asked(since).map((one) => one.replace(/\?.*/, ''))
  assert.deepEqual(posted.slice(-2), ['POST /api/bots', 'GET /.well-known/marlzelk/environment'])
})

test('a look at both sides says how the Cloud is, and wakes none', async (t) => {
  const { to, here, start, asked } = await withScout(t)
  const login = { site: 'bank.test', username: 'me', password: 'hush', bots: 'all', exactHost: false }
  await here.call('POST', '/api/logins', login)
  let asleep = false
  const { compare, setItem, dismiss, waiting, snapshot, send } = await start({ asleep: () => asleep })
  assert.deepEqual([snapshot().cloud, waiting()], ['none', null])
  const found = sendNotice(await compare())
  assert.deepEqual([found.ready, found.bots, found.logins, found.dismissed], [true, ['Zelk', 'Scout'], 1, false])
  assert.doesNotMatch(JSON.stringify(found), /bank/)
  assert.deepEqual(waiting(), { bots: 2, total: 3 })

  assert.ok(sendNotice(dismiss(found.signature)).dismissed)
  const less = sendNotice(setItem('bot:scout', false))
  assert.deepEqual([less.bots, less.dismissed], [['Zelk'], false])
  assert.deepEqual((await send()).result.bots, ['Zelk'])
  // What the person keeps here, a move takes along all the same.
  assert.deepEqual((await send({ reason: 'move' })).result.bots, ['Scout'])

  asleep = true
  const since = to.asked().length
  assert.equal((await compare()).cloud, 'asleep')
  assert.deepEqual(asked(since), [])
  asleep = false
  for (const [answer, place] of [
    [{ status: 404, body: {} }, 'outdated'],
    [{ proxy: 404 }, 'unreachable'],
    [{ status: 403, body: {} }, 'signed-out'],
    [{ status: 200, body: { v: 2 } }, 'unreachable'],
  ] as const) {
    to.wish({ wishes: [{ at: 'GET /api/cloud-send', answer }] })
    assert.equal((await compare()).cloud, place)
  }
})

test('a source is asked only what a send needs', async () => {
  const asked: string[] = []
  const source = createSource({
    ask: async (route, { method }) => {
      asked.push(`${method} ${route}`)
      return Response.json({})
    },
    secret: async () => ({}),
    scope: 's1',
  })
  const event = '/api/cloud-send/kind?key=app-event%3Ae1'
  await source.json('/api/cloud-send?move=1')
  await source.json('/api/cloud-send/manifest')
  await source.json('/api/bots/ember/skills?bot=ember')
  await source.json('/api/cloud-send/chats/rows?thread=t-1&after=0&id=')
  await source.bytes('/api/attachments/a1.png')
  await source.remove(event)
  assert.deepEqual(asked.splice(0), [
    'GET /api/cloud-send?move=1&scope=s1',
    'GET /api/cloud-send/manifest?scope=s1',
    'GET /api/bots/ember/skills?bot=ember',
    'GET /api/cloud-send/chats/rows?thread=t-1&after=0&id=',
    'GET /api/attachments/a1.png',
    `DELETE ${event}`,
  ])
  const refused = { code: 'invalid', message: 'Unsupported local request.' }
  for (const route of [
    '/api/bots?messages=1',
    '/api/cloud-send/kind?key=routine/r1',
    '/api/attachments/a1.svg',
    '/api/config\n',
    'https://elsewhere.test/api/config',
  ]) {
    await assert.rejects(source.json(route), refused, route)
    await assert.rejects(source.bytes(route), refused, route)
  }
  await assert.rejects(source.remove(`${event}&bot=ember`), refused)
  assert.deepEqual(asked, [])
})

test('a source that sends far more than it can have to say fills no memory', async () => {
  const source = createSource({
    ask: async () => new Response('{}', { headers: { 'content-length': `${2 ** 40}` } }),
    secret: async () => ({}),
  })
  assert.equal(await source.bytes('/api/attachments/a1.png'), undefined)
  await assert.rejects(source.json('/api/config'), { code: 'local' })
})

test('after another account signed in, nothing goes there that was asked for before, and what the Cloud before had doesn’t count as sent', async (t) => {
  const { world, to, start } = await withScout(t)
  const other = await world.cloud({ name: 'Other' })
  let mine: typeof to = to
  const { send, setItem, waiting, mirror, sendWritten } = await start({
    cloud: {
      origin: () => mine.origin,
      asleep: () => false,
      read: async (route) => (await ownerAt(world, mine)).call('GET', route),
      open: () => ownerAt(world, mine),
    },
  })
  await send({ reason: 'move' })
  const waited = Promise.allSettled([send(), mirror({ records: true }), sendWritten('scout', null)])
  mine = other
  assert.deepEqual(
    (await waited).map((one) => one.status === 'rejected' && Object(one.reason).code),
    ['no_cloud', 'session', 'session'],
  )
  assert.equal(waiting(), null)
  setItem('bot:scout', true)
  assert.ok((await send({ reason: 'move' })).result.bots.includes('Scout'))
})
