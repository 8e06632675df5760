import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { STORAGE_HOST } from '../../../server/organization/backups.ts'
import { usual } from '../../../server/organization/gives.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { readAnswer } from '../../ground/cloud-answer.ts'
import { createOneUser } from '../../ground/one-user.ts'
import { send } from '../../ground/requests.ts'
import { createWhereBotsLive } from '../../moves/bot-moves/where-bots-live.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import type { PortalState } from '../portal/portal-state.ts'
import { createBackups } from './backups.ts'

const GIB = 2 ** 30
const HOUR = 3_600_000

/** This computer's server and the organization's portal in one process, and the backups between them. */
async function openBetween(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'between-'))
  t.after(() => rmSync(home, { recursive: true }))
  const clock = { ...createMadeUpClock(), now: () => Date.now() + it.later }
  const world = await openWorld({ home, sockets: false })
  t.after(world.close)
  const [here, acme] = [await world.server({ name: 'Attic' }), await world.organization({ name: 'Acme' })]
  const paired = await world.fetch(`${here.origin}/api/auth/pair`, {
    method: 'POST',
    body: JSON.stringify({ code: here.admit() }),
  })
  const owner = { authorization: `Bearer ${JSON.parse(await paired.text()).token}` }
  const { token, device } = acme.devices().signIn({ email: 'ana@example.com', name: 'Laptop', platform: 'linux' })
  const folder = join(home, 'on-the-way')
  const archive = createOneUser()
  const it = {
    later: 0,
    server: {} as object | undefined,
    generation: 1,
    away: undefined as { why: 'workspace' } | { why: 'home'; place: string } | undefined,
    state: { status: 'connected', cloudBackups: usual().cloudBackups } as PortalState,
    free: [] as number[],
    /** All that was asked, such as "portal POST /api/desktop/backups". */
    asked: [] as string[],
    /** Changes an answer on its way. */
    change: (_asked: string, answer: Response): Response | Promise<Response> => answer,
    states: [] as object[],
  }

  const ask = async (who: string, url: string, init: RequestInit) => {
    const { pathname } = new URL(url)
    const asked = `${who} ${init.method ?? 'GET'} ${pathname.replace(/[0-9a-f-]{36}/, 'ID')}`
    it.asked.push(asked)
    init.signal?.throwIfAborted()
    return it.change(asked, await world.fetch(url, init))
  }
  const request: ServerRequest = (route, init) =>
    send(here.origin + route, {
      fetch: (url, asked) => ask('here', url, asked),
      ...init,
      headers: { ...owner, ...Object(init?.headers) },
    })
  const whereBotsLive = createWhereBotsLive({
    path: join(home, 'bots.json'),
    local: { call: async (method, route, json) => readAnswer(await request(route, { method, json })) },
    clock,
  })
  const backups = createBackups({
    client: {
      state: () => it.state,
      connection: () => ({
        ...{ portalOrigin: acme.origin, organizationId: 'acme', email: device.email, deviceId: device.id },
        ...{ token: '', organizationName: 'Acme', providers: [], expiresAt: Number.MAX_SAFE_INTEGER },
      }),
      generation: () => it.generation,
      async requestBackup(route, { method = 'GET', body } = {}) {
        const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
        const sent = body && { body: JSON.stringify(body) }
        const answer = await ask('portal', acme.origin + route, { method, headers, ...sent })
        if (!answer.ok) throw Object.assign(new Error('refused'), { status: answer.status })
        return answer.json()
      },
    },
    server: () => it.server,
    request,
    whereBotsLive,
    away: () => it.away,
    isHere: () => true,
    archive: archive.hand(),
    askPage: async () => ({ 'kiv-skin': 'dark' }),
    file: { read: async () => null, write: async () => {} },
    folder,
    dataDir: here.dataDir,
    appVersion: '1.0.0',
    async fetch(url, init) {
      assert.equal(new Headers(init.headers).has('authorization'), false)
      // By sockets, it goes along by itself.
      const headers = init.body instanceof Blob ? { 'content-length': String(init.body.size) } : {}
      return ask('storage', url.replace(`https://${STORAGE_HOST}`, acme.origin), { ...init, headers })
    },
    onState: (state) => it.states.push(state),
    freeBytes: async () => it.free.shift() ?? 100 * GIB,
    clock,
  })
  const read = async (route: string) =>
    JSON.parse(await (await world.fetch(here.origin + route, { headers: owner })).text())
  const post = (route: string, body: object) =>
    world.fetch(here.origin + route, { method: 'POST', headers: owner, body: JSON.stringify(body) })
  return Object.assign(it, {
    backups,
    whereBotsLive,
    here,
    acme,
    archive,
    folder,
    read,
    post,
    left: () => readdirSync(folder),
  })
}

const json = (change: (answer: Record<string, unknown>) => object) => async (answer: Response) =>
  Response.json(change(Object(await answer.json())))
const expired = json((answer) => ({ ...answer, expiresAt: 1 }))
const elsewhere = (url: string) => json((answer) => ({ ...answer, url }))
const bytes = (change: (content: Buffer) => Buffer) => async (answer: Response) =>
  new Response(change(Buffer.from(await answer.arrayBuffer())) as Uint8Array<ArrayBuffer>)

test('what a backup brings back is all that was here; its key lies at the portal alone', async (t) => {
  const it = await openBetween(t)
  await it.post('/api/bots', { name: 'Ada' })
  const [bot] = (await it.read('/api/bots')).bots
  await it.post('/api/routines', { id: 'news', botId: bot.id, title: 'News', prompt: 'Look', every: 1e9 })
  const made = await it.backups.create({})
  const [stored] = it.acme.backups().all()
  assert.equal(stored?.id, made.id)
  assert.doesNotMatch(JSON.stringify([made, it.states]), new RegExp(stored?.unlockKey ?? ''))
  assert.deepEqual(it.left(), [])
  assert.equal(statSync(it.folder).mode & 0o777, 0o700)

  await it.post('/api/bots', { name: 'Ben' })
  const { id, summary } = await it.backups.preview({ id: made.id })
  assert.equal(Object(summary).bots, 2)
  await assert.rejects(it.backups.restore({ id, confirmation: 'replace' }), /type REPLACE/)
  const [answer, second] = await Promise.allSettled(
    ['first', 'second'].map(() => it.backups.restore({ id, confirmation: 'REPLACE' })),
  )
  assert.deepEqual(Object(answer).value?.clientState, { 'kiv-skin': 'dark' })
  assert.match(String(Object(second).reason), /Preview this backup again/)
  await assert.rejects(it.backups.create({}), /^CompanyBackupError: Restart Marlzelk to finish the pending restore/)
  assert.equal(it.archive.hand().take(), false, 'bots that come home would take its place')
  await it.here.stop()
  await it.here.start()
  const { bots } = await it.read('/api/bots')
  const { routines } = await it.read('/api/routines')
  assert.deepEqual([bots[1].name, bots.length, routines[0].enabled], ['Ada', 2, true])
  it.backups.serverReady()
  assert.equal(it.archive.hand().take(), true, 'no bot could come home before the app starts again')
})

test('after a restore each bot works where it did before, and nowhere else', async (t) => {
  const it = await openBetween(t)
  const team = { id: 'my-cloud', name: 'My Cloud' }
  const cloud = 'https://ana.example'
  const goes = (id: string, state: string) => it.post(`/api/bot-moves/${id}`, { v: 1, state, team, cloud })
  const leave = async (id: string) => [await goes(id, 'moving'), await goes(id, 'moved')]
  for (const id of ['left', 'returned', 'stayed-away', 'here']) {
    await it.post('/api/bots', { id, name: id })
    await it.post('/api/routines', { id, botId: id, title: id, prompt: 'Look', every: 1e9 })
  }
  await leave('returned')
  await leave('stayed-away')
  const made = await it.backups.create({})
  await leave('left')
  await goes('returned', 'back')
  const stands = async () => {
    const { bots } = await it.read('/api/bots')
    const { routines } = await it.read('/api/routines')
    const on = new Map(routines.map(({ botId, enabled }: Record<string, unknown>) => [botId, enabled]))
    return bots.map(({ id, movedTo }: Record<string, unknown>) => [id, Object(movedTo).cloud, on.get(id)])
  }
  const before = await stands()

  const { id } = await it.backups.preview({ id: made.id })
  await goes('here', 'moving')
  await assert.rejects(it.backups.restore({ id, confirmation: 'REPLACE' }), /no bot is on its way/)
  await goes('here', 'back')
  it.change = (asked, answer) =>
    asked.endsWith('/status') ? Response.json({ busy: true, pendingRestore: false }) : answer
  await assert.rejects(it.backups.restore({ id, confirmation: 'REPLACE' }), /finish its current work/)
  it.change = (_, answer) => answer
  await it.backups.restore({ id, confirmation: 'REPLACE' })
  await it.here.stop()
  await it.here.start()
  assert.notDeepEqual(await stands(), before)
  await it.whereBotsLive.settle()
  assert.deepEqual(await stands(), before)
})

test('whatever is wrong with an answer, nothing more goes out, and the portal hears that it was given up', async (t) => {
  const it = await openBetween(t)
  const begin = 'portal POST /api/desktop/backups'
  const part = `${begin}/ID/parts/1`
  const put = 'storage PUT /backups/ID.1'
  const cases: [at: string, change: (answer: Response) => Response | Promise<Response>, says: RegExp][] = [
    ['here POST /api/workspace-backup/export', json((made) => ({ ...made, bytes: 59 })), /no more than 10 GiB/],
    ['here POST /api/workspace-backup/export', () => new Response(null, { status: 503 }), /finish its current work/],
    ['here GET /api/workspace-backup/download/ID', bytes((all) => all.subarray(1)), /incomplete/],
    ['here GET /api/workspace-backup/download/ID', bytes((all) => all.fill('x', 0, 1)), /not a supported/],
    [begin, json(({ passwordRequired: _, ...old }) => old), /Update your organization/],
    [begin, json((plan) => ({ ...plan, partSizeBytes: 2 ** 27 })), /multipart plan/],
    [part, json((one) => ({ ...one, headers: { ...Object(one.headers), cookie: 'a' } })), /upload instructions/],
    [part, expired, /expired/],
    [part, elsewhere('https://127.0.0.1/backups'), /unsupported storage address/],
    [put, () => new Response(null, { status: 307, headers: { location: 'https://a.example' } }), /redirected/],
    [put, () => new Response(), /could not be uploaded/],
    [`${begin}/ID/complete`, json((done) => ({ ...done, sha256: '0'.repeat(64) })), /inconsistent/],
    [begin, () => new Response(null, { status: 401 }), /Company access changed/],
  ]
  for (const [at, change, says] of cases) {
    it.asked.length = 0
    it.change = (asked, answer) => (asked === at ? change(answer) : answer)
    await assert.rejects(it.backups.create({}), says, at)
    const after = it.asked.slice(it.asked.indexOf(at) + 1)
    const wasAnnounced = at.startsWith(begin) ? !/Company access/.test(String(says)) : at === put
    assert.deepEqual(after, wasAnnounced ? [`${begin}/ID/abort`] : [], String(says))
    assert.deepEqual([it.acme.backups().all().length, it.left()], [says.source.includes('Company') ? 1 : 0, []])
  }
})

test('a backup that isn’t exactly the one that was kept never reaches this computer’s server', async (t) => {
  const it = await openBetween(t)
  const { id } = await it.backups.create({})
  const download = 'portal POST /api/desktop/backups/ID/download'
  const get = 'storage GET /backups/ID'
  const host = STORAGE_HOST
  const addresses = [
    `http://${host}/a`,
    `https://${host}:444/a`,
    `https://me:secret@${host}/a`,
    `https://${host}.evil.example/a`,
    'https://r2.cloudflarestorage.com/a',
    'file:///etc/passwd',
  ]
  const cases: [at: string, change: (answer: Response) => Response | Promise<Response>, says: RegExp][] = [
    ...addresses.map((url) => [download, elsewhere(url), /unsupported storage address/] as (typeof cases)[0]),
    [download, expired, /expired/],
    [download, json((one) => ({ ...one, id: id.replace(/^./, (first) => (first === 'a' ? 'b' : 'a')) })), /different/],
    [download, json((one) => ({ ...one, sizeBytes: 10 * GIB + 1 })), /inconsistent/],
    [download, json(({ unlockKey: _, ...one }) => one), /between 12 and/],
    [get, bytes((all) => all.fill(all.at(-1) === 0 ? 1 : 0, all.length - 1)), /checksum did not match/],
    [get, bytes((all) => Buffer.concat([all, Buffer.from('x')])), /exceeded/],
  ]
  for (const [at, change, says] of cases) {
    it.asked.length = 0
    it.change = (asked, answer) => (asked === at ? change(answer) : answer)
    await assert.rejects(it.backups.preview({ id, password: 'typed by somebody' }), says)
    assert.equal(it.asked.at(-1), at, String(says))
  }
  it.change = (_, answer) => answer

  // Room for four of its size, then three, then two, each beside what is kept free.
  const { sizeBytes } = it.acme.backups().all()[0] ?? { sizeBytes: 0 }
  const tight = (sizes: number) => 2 ** 26 + sizeBytes * sizes - 1
  for (const [checks, last] of [
    [[GIB, GIB, tight(4)], download],
    [[GIB, GIB, GIB, GIB, tight(3)], get],
    [[GIB, GIB, GIB, GIB, GIB, GIB, tight(2)], 'here POST /api/workspace-backup/upload'],
  ] as const) {
    it.free = [...checks]
    await assert.rejects(it.backups.preview({ id }), /not enough free disk space/)
    assert.equal(it.asked.at(-1), last)
  }
})

test('one has the workspace to itself: others wait, say why, and end with the sign-in in whose name they began', async (t) => {
  const it = await openBetween(t)
  const { backups } = it
  const first = backups.create({})
  await assert.rejects(backups.create({}), /^CompanyBackupError: Wait for this installation/)
  assert.equal(backups.isBusy(), true)
  backups.cancel()
  await assert.rejects(first, /cancelled/)
  assert.deepEqual(it.states.at(-1), {
    ...{ busy: false, message: 'Cloud backup cancelled. This installation has not been replaced.' },
    ...{ away: undefined, schedule: { enabled: false, status: 'off' } },
  })

  const homecoming = it.archive.hand()
  homecoming.take()
  await assert.rejects(backups.create({}), /Wait for this installation/)
  homecoming.letGo()
  for (const [away, says] of [
    [{ why: 'home', place: 'Garage' }, /Your bots live in Garage/],
    [{ why: 'workspace' }, /usual workspace/],
  ] as const) {
    it.away = away
    for (const begin of [backups.create, backups.preview, backups.configureSchedule])
      await assert.rejects(async () => begin({ enabled: true }), says)
  }
  it.away = undefined

  const { id } = await backups.create({})
  const daily = () =>
    backups.configureSchedule({ enabled: true, confirmation: 'BACK UP THIS WORKSPACE DAILY' }).then(
      ({ schedule }) => schedule?.enabled,
      () => 'waits',
    )
  const confirm = async () => backups.restore({ id: (await backups.preview({ id })).id, confirmation: 'REPLACE' })
  await backups.preview({ id })
  assert.equal(await daily(), 'waits')
  it.later += HOUR
  assert.equal(await daily(), true, 'a preview that nobody uses keeps nothing waiting')
  it.later = 0

  for (const changed of [{ generation: 2 }, { server: {} }, { state: { status: 'reauth-required' } as PortalState }]) {
    const before = { generation: it.generation, server: it.server, state: it.state }
    const { id: preview } = await backups.preview({ id })
    Object.assign(it, changed)
    await assert.rejects(backups.restore({ id: preview, confirmation: 'REPLACE' }), /Preview this backup again/)
    Object.assign(it, before)
  }
  it.change = (asked, answer) => {
    if (asked.startsWith('storage')) it.generation += 1
    return answer
  }
  await assert.rejects(backups.create({}), /Check your organization connection/)
  it.change = (_, answer) => answer
  backups.organizationChanged({ status: 'connected', cloudBackups: false })
  assert.equal(backups.schedule.state().message, 'Turning daily backups off.')
  await confirm()
})
