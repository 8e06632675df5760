import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { freePort, until } from '../test/support/app.ts'
import { createMadeUpClock } from '../test/support/made-up-clock.ts'
import type { RunningPlace } from './machine.ts'
import { contentOf } from './workspace/content.ts'
import { isUsable } from './workspace/usable.ts'
import { openWorld, type World } from './world.ts'

const folder = (t: TestContext) => {
  const home = mkdtempSync(join(tmpdir(), 'world-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  return home
}

/** A world in this process, whose time a test lets pass. */
async function madeUpWorld(t: TestContext) {
  const clock = createMadeUpClock()
  const world = await openWorld({ home: folder(t), clock, sockets: false })
  t.after(world.close)
  return { world, clock }
}

/** Signs in with a code and asks as whoever came in. */
async function signedIn({ fetch }: Pick<World, 'fetch'>, { origin, admit }: RunningPlace) {
  const pair = async (code: string) => {
    const body = JSON.stringify({ code, label: 'A test', cookie: true })
    return fetch(`${origin}/api/auth/pair`, { method: 'POST', body })
  }
  const code = admit()
  const answer = await pair(code)
  assert.equal((await pair(code)).status, 400, 'a code lets in once')
  const { token } = (await answer.json()) as { token: string }
  const ask = async (
    at: string,
    body?: unknown,
    headers: Record<string, string> = { authorization: `Bearer ${token}` },
  ) => {
    const [method = '', path] = at.split(' ')
    const response = await fetch(origin + path, {
      method,
      headers,
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    return { status: response.status, body: JSON.parse(await response.text()) }
  }
  return { ask, cookie: answer.headers.get('set-cookie')?.split(';')[0] ?? '' }
}

test('a code lets a window in once; its cookie holds until it signs out, and only for the place’s own pages', async (t) => {
  const { world } = await madeUpWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const page = (path: string, headers = {}) => world.fetch(cloud.origin + path, { redirect: 'manual', headers })
  assert.equal((await page('/chats/b1?x=1')).headers.get('location'), '/pair?next=%2Fchats%2Fb1%3Fx%3D1')

  const { ask, cookie } = await signedIn(world, cloud)
  assert.match(cookie, /^kiv_session_\d+_\w+=kiv_session_[\w-]{43}$/)
  assert.equal((await page('/chats/b1', { cookie })).status, 200)
  const session = (headers: Record<string, string>) => ask('GET /api/auth/session', undefined, { cookie, ...headers })
  const { body } = await session({ origin: cloud.origin })
  const { kind, environmentId, own, scopes, cloudHome } = Object(body)
  assert.deepEqual([kind, environmentId, own, cloudHome], ['session', cloud.identity(), true, true])
  assert.deepEqual(scopes, ['admin', 'client'])
  assert.equal((await session({ origin: 'https://elsewhere.test' })).status, 401)
  assert.equal((await ask('POST /api/auth/logout', {}, { cookie })).status, 200)
  assert.equal((await session({})).status, 401)
  const code = JSON.stringify({ code: cloud.admit() })
  const again = await world.fetch(`${cloud.origin}/api/auth/pair`, { method: 'POST', body: code, headers: { cookie } })
  assert.equal(again.status, 200, 'whoever was signed in can come again')

  const office = await world.server({ name: 'Office' })
  const there = await signedIn(world, office)
  const renewed = async () => {
    const { headers } = await world.fetch(`${office.origin}/api/auth/session`, { headers: { cookie: there.cookie } })
    return headers.get('set-cookie') ?? ''
  }
  const longest = await renewed()
  assert.ok(longest.startsWith(`${there.cookie};`) && longest.endsWith('Max-Age=34560000'), longest)
  assert.equal(await renewed(), '', 'once a day is enough')
})

test('a page hears answers as they are written or arrive from elsewhere, for as long as it is signed in', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const page = await signedIn(world, cloud)
  const { ask } = await signedIn(world, cloud)
  const heard = world.fetch(`${cloud.origin}/api/events`, { headers: { cookie: page.cookie } })
  const [bot] = (await ask('GET /api/bots')).body.bots
  const talk = async (text: string) => {
    await ask(`POST /api/bots/${bot.id}/messages`, { text })
    await clock.pass(5_000)
  }
  await talk('Good morning to all of you')
  const row = { id: 'r1', kind: 'text', role: 'bot', text: 'Hello', at: 1, parent: null }
  const task = { title: 'Hello', updatedAt: 1 }
  const chat = { threadId: 'from-elsewhere', bot: bot.id, task, rows: [row], leaf: 'r1', sent: false }
  await ask('POST /api/cloud-send/chats', { conversations: [chat] })
  await page.ask('POST /api/auth/logout', {})
  await talk('Between the two of us')
  const text = await (await heard).text()
  assert.match(text, /"writing":"Good morning/)
  assert.match(text, /"from-elsewhere"/)
  assert.doesNotMatch(text, /Between/)
})

test('two places run the same routine at each due time, and one that breaks off goes on where it was', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const places = [await world.server({ name: 'Office' }), await world.server({ name: 'Attic' })] as const
  for (const place of places) {
    const { ask } = await signedIn(world, place)
    const [bot] = (await ask('GET /api/bots')).body.bots
    const routine = { id: 'r1', botId: bot.id, title: 'News', prompt: 'wait 4', every: 10_000 }
    assert.equal((await ask('POST /api/routines', routine)).status, 200)
  }
  const [office, attic] = places
  await clock.pass(32_000)
  await attic.stop()
  await clock.pass(15_000)
  await attic.start()
  await clock.pass(15_000)

  const due = ({ name }: RunningPlace) => {
    const runs = world.runs().filter(({ place }) => place.name === name)
    assert.equal(new Set(runs.map(({ run, what }) => run + what)).size, runs.length)
    const ended = runs.filter(({ what }) => what === 'ended').length
    return [runs.flatMap(({ due }) => due ?? []).map((at) => at / 1000), ended]
  }
  assert.deepEqual(due(office), [[10, 20, 30, 40, 50, 60], 5])
  // The run of 30 was under way; what fell due at 40 is late, and nothing runs twice.
  assert.deepEqual(due(attic), [[10, 20, 30, 40, 50, 60], 5])
})

test('no routine runs early or is left out because the clock is a month ahead for a moment', async (t) => {
  const clock = createMadeUpClock()
  let ahead = 0
  const world = await openWorld({
    home: folder(t),
    sockets: false,
    clock: { ...clock, now: () => clock.now() + ahead, steady: clock.now },
  })
  t.after(world.close)
  const { ask } = await signedIn(world, await world.server({ name: 'Office' }))
  const [bot] = (await ask('GET /api/bots')).body.bots
  const minute = 60_000
  const runs = () => world.runs().flatMap(({ due = 0 }) => due / minute || [])
  for (const [id, every] of [
    ['r1', minute],
    ['r2', 60 * minute],
  ] as const)
    await ask('POST /api/routines', { id, botId: bot.id, title: id, prompt: 'hello', every })
  ahead = 30 * 24 * 60 * minute
  await clock.pass(2.5 * minute)
  ahead = 0
  await clock.pass(minute)
  assert.deepEqual(runs(), [1, 2, 3])
  // It stays ahead: the person lives by it.
  ahead = 50 * minute
  await clock.pass(9 * minute)
  assert.equal(runs().length, 12)
  await clock.pass(2 * minute)
  assert.ok(runs().includes(60))
  // Once it has stood for a while, they run on time by it.
  await ask('PATCH /api/routines/r1', { enabled: false })
  ahead = 75 * minute
  await clock.pass(31 * minute)
  assert.ok(runs().includes(120))
  await ask('PATCH /api/routines/r1', { enabled: true })
  // Those that are shared with a Cloud go on, too, where the clock is wrong just as one falls due.
  await ask('POST /api/home-lease/here', { v: 1, state: 'running', routines: {} })
  let before = runs().length
  ahead += 5 * minute
  await clock.pass(minute)
  assert.equal((await ask('GET /api/home-lease/here')).body.state, 'running')
  ahead -= 5 * minute
  await clock.pass(minute)
  assert.equal(runs().length, before + 2)
  await ask('POST /api/home-lease/here', { v: 1, state: 'off', routines: {} })
  await ask('POST /api/home-lease', { v: 1, holder: 'mac', computer: 'Mac', routines: {} })
  await clock.pass(2 * minute + 1)
  before = runs().length
  ahead -= 1.5 * minute
  await clock.pass(4 * minute)
  assert.ok(runs().length > before)
})

test('a routine that ran while the clock was a month ahead goes on once it is right again', async (t) => {
  const clock = createMadeUpClock()
  let ahead = 0
  const world = await openWorld({
    home: folder(t),
    sockets: false,
    clock: { ...clock, now: () => clock.now() + ahead },
  })
  t.after(world.close)
  const { ask } = await signedIn(world, await world.server({ name: 'Office' }))
  const [bot] = (await ask('GET /api/bots')).body.bots
  await ask('POST /api/routines', { id: 'r1', botId: bot.id, title: 'News', prompt: 'hello', every: 10_000 })
  ahead = 30 * 24 * 3_600_000
  await clock.pass(12_000)
  ahead = 0
  await clock.pass(30_000)
  assert.deepEqual(
    world.runs().flatMap(({ due }) => due ?? []),
    [10_000, 30_000, 40_000],
  )
})

test('a place that stopped for a move runs nothing, also after a restart, until it may go on', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const office = await world.server({ name: 'Office' })
  const { ask } = await signedIn(world, office)
  const [bot] = (await ask('GET /api/bots')).body.bots
  await ask('POST /api/routines', { id: 'r1', botId: bot.id, title: 'News', prompt: 'wait 4', every: 10_000 })
  const due = () => world.runs().flatMap(({ due }) => due ?? [])
  const freeze = { cloud: 'https://ana.test' }

  await clock.pass(11_000)
  const { status, body } = await ask('POST /api/move/freeze', freeze)
  assert.deepEqual([status, body.busy, body.what], [409, bot.name, 'bot'])
  assert.equal((await ask('POST /api/move/forget')).status, 409, 'nothing is deleted where the bots live')
  await clock.pass(8_000)
  assert.equal((await ask('POST /api/move/freeze', freeze)).status, 200)
  await office.stop()
  await office.start()
  await ask('PATCH /api/routines/r1', { enabled: true })
  await clock.pass(30_000)
  assert.equal((await ask(`POST /api/bots/${bot.id}/messages`, { text: 'Hello' })).status, 409)
  assert.deepEqual((await ask('GET /api/move/freeze')).body, { frozen: true, ...freeze, busy: null })
  assert.deepEqual(due(), [10_000])

  await ask('DELETE /api/move/freeze')
  await clock.pass(12_000)
  assert.deepEqual(due().slice(0, 2), [10_000, 20_000], 'what a failed try held up is made up for')
  await ask('POST /api/move/freeze', freeze)
  await clock.pass(3_600_000)
  const before = due().length
  await ask('DELETE /api/move/freeze')
  await clock.pass(12_000)
  const atWork = due()
  assert.ok(atWork.length > before)
  assert.ok((atWork[before] ?? 0) > 3_600_000, 'what ran elsewhere doesn’t run again')
  await ask('POST /api/move/freeze', freeze)
  await ask('DELETE /api/move/freeze', { automations: 'off' })
  await clock.pass(30_000)
  assert.deepEqual(due(), atWork)

  await ask('POST /api/move/freeze', freeze)
  const [pad] = (await ask('GET /api/local-apps')).body.apps
  await ask(`PATCH /api/local-apps/${pad.id}`, { text: 'milk' })
  assert.equal((await ask('POST /api/move/forget')).status, 200)
  assert.deepEqual((await ask('GET /api/bots')).body.bots, [])
  assert.equal((await ask(`GET /api/local-apps/${pad.id}`)).body.text, 'milk', 'it is nowhere else')
  await ask('DELETE /api/move/freeze')
  assert.equal((await ask('GET /api/bots')).body.bots.length, 1, 'somebody is there again')
})

test('one computer at a time moves to a place, until it lets go or falls silent', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const { ask } = await signedIn(world, await world.cloud({ name: 'My Cloud' }))
  const lease = async (holder: string, more: object = { label: holder }) => {
    const { status, body } = await ask('POST /api/cloud-send/lease', { v: 1, holder, ...more })
    return [status, body.label]
  }
  assert.deepEqual(
    [await lease('Mac'), await lease('Attic')],
    [
      [200, undefined],
      [409, 'Mac'],
    ],
  )
  await lease('Attic', { release: true })
  assert.deepEqual(await lease('Attic'), [409, 'Mac'])
  await lease('Mac', { release: true })
  assert.deepEqual(
    [await lease('Attic'), await lease('Mac')],
    [
      [200, undefined],
      [409, 'Attic'],
    ],
  )
  await clock.pass(600_000)
  assert.deepEqual(await lease('Mac'), [200, undefined])
})

test('a Cloud that sleeps is woken by whatever reaches it, and on its way there it turns the background away', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud' })
  const ask = (headers = {}) => world.fetch(`${cloud.origin}/api/health`, { headers })
  cloud.power().doze()
  const turnedAway = await ask({ 'x-kiv-background': '1' })
  assert.deepEqual([turnedAway.status, turnedAway.headers.get('x-kiv-cloud-power')], [503, 'asleep'])
  await clock.pass(120_000)
  assert.equal(cloud.power().state(), 'asleep')

  let answered = false
  const answer = ask().then(() => {
    answered = true
  })
  await clock.pass(19_000)
  assert.equal(answered, false)
  await clock.pass(1_000)
  await answer
  assert.deepEqual(
    cloud.asked().map(({ power }) => power),
    ['dozing', 'asleep'],
  )
})

test('a killed server comes back with everything that was written, and gives the answer that it owed', async (t) => {
  const dataDir = folder(t)
  const port = await freePort()
  const start = () => {
    const child = spawn(process.execPath, [fileURLToPath(new URL('index.ts', import.meta.url))], {
      env: { ...process.env, KIV_DATA_DIR: dataDir, KIV_PORT: String(port) },
    })
    t.after(() => child.kill('SIGKILL'))
    return child
  }
  const ask = async (path: string, init: RequestInit = {}) => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, init).catch(() => undefined)
    return answer && JSON.parse(await answer.text())
  }
  const first = start()
  const { bots } = await until('the server', () => ask('/api/bots'))
  const send = { method: 'POST', body: JSON.stringify({ text: 'wait 1', sendId: 'm1' }) }
  await ask(`/api/bots/${bots[0].id}/messages`, send)
  const copy = folder(t)
  cpSync(dataDir, copy, { recursive: true })
  const before = contentOf(copy)
  // As where the person's share of a disk is used up.
  execFileSync('prlimit', [`--pid=${first.pid}`, '--fsize=1'])
  const more = { method: 'POST', body: JSON.stringify({ text: 'more', sendId: 'm2' }) }
  assert.deepEqual(await ask(`/api/bots/${bots[0].id}/messages`, more), {
    error: 'the disk is full, or can’t be written any more',
  })
  assert.ok(!existsSync(join(dataDir, 'workspace.db-shm')), 'a full btrfs disk would end the server by this file')
  first.kill('SIGKILL')
  await once(first, 'exit')
  assert.deepEqual(contentOf(dataDir), before)

  start()
  const texts = async () => {
    const { busy, messages } = (await ask(`/api/threads/${bots[0].threadId}/messages`)) ?? { busy: true }
    return !busy && messages.map(({ text }: { text: string }) => text)
  }
  assert.deepEqual(await until('the answer', texts), ['wait 1', 'Done. That took 1 seconds.'])
  await ask(`/api/bots/${bots[0].id}/messages`, send)
  assert.equal((await texts()).length, 2, 'the same message sent again is the same message')
})

test('what a full disk can’t keep is refused whole, and what nobody waits for follows once there is room', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const office = await world.server({ name: 'Office' })
  const { ask } = await signedIn(world, office)
  const [bot] = (await ask('GET /api/bots')).body.bots
  const send = () => ask(`POST /api/bots/${bot.id}/messages`, { text: 'hi', threadId: 'new', sendId: 'm1' })
  const before = contentOf(office.dataDir)
  office.wish({ fullDisk: true })
  assert.deepEqual([(await send()).status, contentOf(office.dataDir)], [507, before])
  office.wish({})
  assert.equal((await send()).body.message.text, 'hi')

  const routine = { id: 'r1', botId: bot.id, title: 'News', prompt: 'hello', every: 10_000 }
  assert.equal((await ask('POST /api/routines', routine)).status, 200)
  office.wish({ fullDisk: true })
  await clock.pass(12_000)
  assert.deepEqual(world.runs(), [])
  office.wish({})
  await clock.pass(7_000)
  const texts = async (thread: string) =>
    (await ask(`GET /api/threads/${thread}/messages`)).body.messages.map(({ text }: { text: string }) => text)
  assert.deepEqual(
    [await texts('new'), await texts('routine-r1')],
    [
      ['hi', 'hi'],
      ['hello', 'hello'],
    ],
  )
  assert.deepEqual(
    world.runs().map(({ what, due }) => [what, due]),
    [
      ['started', 10_000],
      ['ended', undefined],
    ],
  )
})

test('two conversations may have a message of the same id, and a new bot takes nobody’s conversation', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const { ask } = await signedIn(world, await world.server({ name: 'Office' }))
  const [bot] = (await ask('GET /api/bots')).body.bots
  for (const threadId of ['a', 'b'])
    await ask(`POST /api/bots/${bot.id}/messages`, { text: `to ${threadId}`, threadId, sendId: 'm1' })
  await clock.pass(5_000)
  for (const thread of ['a', 'b'])
    assert.equal((await ask(`GET /api/threads/${thread}/messages`)).body.messages[1]?.text, `to ${thread}`)
  assert.equal((await ask('POST /api/bots', { name: 'Two', threadId: bot.threadId })).status, 409)
})

test('servers have addresses of their own that stay, and certificates that the world’s programs trust', async (t) => {
  const home = folder(t)
  const open = async () => {
    const world = await openWorld({ home })
    const [cloud, hosted] = await Promise.all([world.cloud({ name: 'My Cloud' }), world.hosted()])
    return { world, cloud, hosted }
  }
  const { world, cloud, hosted } = await open()
  assert.notEqual(new URL(cloud.origin).hostname, new URL(hosted.origin).hostname)
  const env = { ...process.env, ...(await world.environment()) }
  const script = `for (const path of process.argv.slice(1)) console.log((await fetch(path)).status)`
  const child = spawn(
    process.execPath,
    ['--input-type=module', '-e', script, `${cloud.origin}/api/health`, `${env.KIV_CLOUD_ORIGIN}/api/public/config`],
    { env, stdio: ['ignore', 'pipe', 'inherit'] },
  )
  assert.equal((await child.stdout.toArray()).join(''), '200\n200\n')
  await world.close()

  const again = await open()
  assert.deepEqual([again.cloud.origin, again.cloud.identity()], [cloud.origin, cloud.identity()])
  await again.world.close()
})

test('a server stops also while somebody is only just connecting', async (t) => {
  const world = await openWorld({ home: folder(t) })
  const { origin, stop } = await world.cloud({ name: 'My Cloud' })
  const { port, hostname } = new URL(origin)
  const caller = connect(Number(port), hostname)
  await once(caller, 'connect')
  await stop()
  caller.destroy()
  await world.close()
})

test('a bot of a place that makes things up keeps neither the pages here from being drawn nor the server from answering', async (t) => {
  const { world, clock } = await madeUpWorld(t)
  const office = await world.server({ name: 'Office' })
  const { ask, cookie } = await signedIn(world, office)
  await ask('POST /api/bots', { id: 'guest', name: 'Guest', threadId: 'own' })
  const row = { id: 'r1', kind: 'text', role: 'bot', text: 'Hello', at: 1, parent: 'r2' }
  const chat = { threadId: 'told', bot: 'guest', task: { title: 'Hello', updatedAt: 1 }, leaf: 'r2', sent: false }
  const bring = (more: object) =>
    ask('POST /api/cloud-send/chats', { conversations: [{ ...chat, rows: [row], ...more }] })
  const record = { botId: 'guest', title: 'Look', prompt: 'Look.', changedAt: 1, every: 1 }
  const madeUp = { toString: 1 }
  const deep = JSON.parse(`${'['.repeat(6_000)}${']'.repeat(6_000)}`)
  const answers = [
    await ask('PATCH /api/bots/guest', { title: madeUp }),
    await ask('PATCH /api/bots/guest', { title: 'Scout'.repeat(1_000) }),
    await ask('PATCH /api/bots/guest', { toolScope: deep }),
    await bring({ task: { title: 'Hello', updatedAt: madeUp } }),
    await bring({ task: { title: 'Hello', updatedAt: 1, look: 'Hello'.repeat(10_000) } }),
    await bring({ room: 'r', bot: undefined, roomInfo: { members: [], look: 'x'.repeat(200_000) } }),
    await bring({ rows: [{ ...row, text: madeUp }] }),
    await bring({ rows: [{ ...row, at: -1e20 }] }),
    await bring({ rows: [{ ...row, id: 'r'.repeat(1_000) }] }),
    await ask('POST /api/cloud-send/chats/settings', {
      v: 1,
      conversations: [{ threadId: 'told', settings: { look: 'x'.repeat(200_000) } }],
    }),
    await ask('PUT /api/cloud-send/kind', { v: 1, key: 'routine:r1', record }),
    await ask('PUT /api/cloud-send/kind', { v: 1, key: 'routine:r1', record: { ...record, every: 1e6, from: -1e20 } }),
  ]
  assert.deepEqual(
    answers.map(({ status }) => status),
    answers.map(() => 400),
  )
  // Part by part, too: a list of bots that is too long to be read would keep the person from all of them.
  const tools = await ask('PATCH /api/bots/guest', { tools: 'x'.repeat(600_000) })
  const soul = await ask('PATCH /api/bots/guest', { soul: 'x'.repeat(600_000) })
  assert.deepEqual([tools.status, soul.status], [200, 413])
  assert.equal((await ask('PATCH /api/bots/guest', { tools: null })).status, 200)

  // Longer than there may be memory.
  mkdirSync(join(office.dataDir, 'attachments'))
  writeFileSync(join(office.dataDir, 'attachments/long.png'), '')
  truncateSync(join(office.dataDir, 'attachments/long.png'), 3 * 2 ** 30)
  const picture = await world.fetch(`${office.origin}/api/attachments/long.png`, { headers: { cookie } })
  assert.equal(picture.status, 200)
  await picture.body?.cancel()

  const circle = [row, { ...row, id: 'r2', parent: 'r1' }]
  assert.equal((await bring({ rows: circle })).status, 200)
  assert.equal((await ask('GET /api/cloud-send/chats/ids?thread=told&from=0')).body.path.length, 2)

  // Bit by bit, too: no place would take them, nor the settings of any other conversation beside them.
  const settle = (name: string) =>
    ask('POST /api/cloud-send/chats/settings', {
      v: 1,
      conversations: [{ threadId: 'told', settings: { [name]: 'x'.repeat(60_000) } }],
    })
  assert.deepEqual([(await settle('look')).body.changed, (await settle('more')).body.changed], [1, 0])

  // As a routine has it that has run for months. A move looks at it stretch by stretch.
  const months = Array.from({ length: 20_000 }, (_, at) => ({ ...row, id: `y${at}`, parent: at ? `y${at - 1}` : null }))
  await bring({ threadId: 'months', rows: months, leaf: 'y19999' })
  // On a busy computer, others have had the time that passes.
  const worked = () => {
    const { user, system } = process.threadCpuUsage()
    return (user + system) / 1_000
  }
  const stretches = []
  for (let from = 0; from < months.length; from += 5_000) {
    const begun = worked()
    const { body } = await ask(`GET /api/cloud-send/chats/ids?thread=months&from=${from}`)
    stretches.push({ last: body.path.at(-1), more: body.more, ms: worked() - begun })
  }
  assert.deepEqual(
    stretches.map(({ last, more }) => [last, more]),
    [4_999, 9_999, 14_999, 19_999].map((at) => [`y${at}`, at < 19_999]),
  )
  const [first = 0, ...others] = stretches.map(({ ms }) => ms)
  assert.ok(Math.min(...others) < first / 2, `it is followed anew each time, and nobody is answered: ${others}`)

  // All bots rest while their routines move, each of which is asked for by itself.
  const runs = Array.from({ length: 500 }, (_, at) => ({ id: `run-${at}`, due: 1, startedAt: 1, endedAt: 2 }))
  const daily = { ...record, every: 86_400_000 }
  for (let at = 0; at < 20; at += 1)
    await ask('PUT /api/cloud-send/kind', { v: 1, key: `routine:old-${at}`, record: daily, runs })
  const spent = { all: 0, one: 0 }
  async function looked(what: keyof typeof spent, item = '') {
    const begun = worked()
    const { items } = (await ask(`GET /api/cloud-send?move=1${item}`)).body
    spent[what] += worked() - begun
    return items.length
  }
  // Some systems count this time in steps of several milliseconds.
  for (let look = 0; look < 10; look += 1) {
    await looked('all')
    assert.equal(await looked('one', '&item=routine:old-7'), 1)
  }
  assert.ok(spent.one < spent.all / 2, `the runs of all of them are read for each: ${JSON.stringify(spent)}`)

  const long = { ...record, title: 'Look '.repeat(100_000), every: 60_000 }
  assert.equal((await ask('PUT /api/cloud-send/kind', { v: 1, key: 'routine:r1', record: long })).status, 200)
  await ask('PATCH /api/routines/r1', { enabled: true })
  await clock.pass(60_000)

  const many = ['a', 'b', 'c'].map((id, at, ids) => ({
    ...{ ...row, id, parent: ids[at - 1] ?? null },
    text: 'x'.repeat(5_000_000),
  }))
  await bring({ threadId: 'long', rows: many, leaf: 'c' })
  const read = async (before = '') => {
    const { messages, more } = (await ask(`GET /api/threads/long/messages?count=50${before}`)).body
    return [messages.map(({ id }: { id: string }) => id), more]
  }
  assert.deepEqual(
    [await read(), await read('&before=b')],
    [
      [['b', 'c'], true],
      [['a'], false],
    ],
  )

  const task = { ...chat.task, threadId: '../move/freeze?' }
  const look = 'x'.repeat(100_000)
  await bring({ threadId: 'own', task, rows: [{ ...row, text: 'Hello '.repeat(1_000_000), look }], leaf: 'r1' })
  const list = JSON.stringify((await ask('GET /api/bots?messages=1')).body)
  assert.ok(list.includes('Hello Hello') && list.includes('Look Look') && list.length < 10_000)
  assert.doesNotMatch(list, /freeze/, 'the page would ask for that in the owner’s name')

  const conversations = Array.from({ length: 500 }, (_, at) => {
    const task = { title: 'Hello', updatedAt: at + 2, look: 'x'.repeat(9_900) }
    return { ...chat, threadId: `told-${at}`, rows: [row], task }
  })
  const rooms = Array.from({ length: 100 }, (_, at) => {
    const roomInfo = { members: [], look: 'x'.repeat(90_000) }
    return { ...chat, threadId: `said-${at}`, rows: [row], bot: undefined, room: `room-${at}`, roomInfo }
  })
  await ask('POST /api/cloud-send/chats', { conversations: [...conversations, ...rooms] })
  const { bots, groups } = (await ask('GET /api/bots')).body
  const lengths = [bots, groups].map((all) => JSON.stringify(all).length)
  assert.ok(JSON.stringify(bots).includes('"told-499"') && groups.length)
  assert.ok(isUsable('room', groups[0]), 'no backup of this place would open, and its bots never came home')
  assert.ok(Math.max(...lengths) < 4.5e6, `${lengths} letters: with enough of them, nobody reads the list`)
})
