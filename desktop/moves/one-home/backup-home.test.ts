import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { openOwnerSession } from '../../cloud/sessions/owner-session.ts'
import { createOneUser } from '../../ground/one-user.ts'
import { send } from '../../ground/requests.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { createBackupHome } from './backup-home.ts'
import { createHomeHere } from './home-here.ts'

const MINUTE = 60_000

interface Listed {
  readonly bots: { readonly id: string }[]
  readonly routines: { readonly enabled: boolean }[]
  readonly connections: { readonly id: string }[]
}

/** My Cloud has ended, and this computer is here to take its things home. */
async function endedCloud(t: TestContext) {
  const made = await accountInWorld(t)
  const { world, clock, account, hosted, machines } = made
  const [cloud] = machines
  assert.ok(cloud)
  await made.signIn()
  const here = await world.server({ name: 'Attic' })
  const signedIn = async ({ origin, admit }: typeof here): Promise<ServerRequest> => {
    const answer = await world.fetch(`${origin}/api/auth/pair`, { method: 'POST', body: `{"code":"${admit()}"}` })
    const headers = { authorization: `Bearer ${JSON.parse(await answer.text()).token}` }
    return (route, init) =>
      send(origin + route, { fetch: world.fetch, clock, ...init, headers: { ...headers, ...Object(init?.headers) } })
  }
  const [request, atCloud] = [await signedIn(here), await signedIn(cloud)]
  const read = async (ask: ServerRequest, route: string) => (await (await ask(route)).json()) as Listed
  const archive = createOneUser()
  const folders = ['temporary', 'data'].map((name) => join(world.home, name))
  const home = createBackupHome({
    grant: () => account.exportHome(),
    open: (grant) =>
      openOwnerSession(
        { origin: grant.origin, grant: async () => grant },
        { fetch: world.fetch, clock, background: false },
      ),
    movedTo: () => cloud.origin,
    local: createHomeHere({ request, holding: (work) => work() }),
    request,
    archive: archive.hand(),
    folders,
    cameHome() {},
  })
  return {
    ...made,
    cloud,
    here,
    home,
    archive,
    folders,
    request,
    bots: async (at: 'here' | 'cloud') => (await read(at === 'here' ? request : atCloud, '/api/bots')).bots,
    routines: async () => (await read(request, '/api/routines')).routines,
    atCloud,
    connections: async () => (await read(request, '/api/cloud-connections')).connections,
    /** Lets time pass, as slowly as real files need, until something is so. */
    async until(isSo: () => boolean) {
      const end = clock.now() + 60 * MINUTE
      for (; !isSo() && clock.now() < end; await pause(1)) await clock.pass(1_000)
      assert.ok(isSo())
    },
    /** The Cloud stops for good, and has started for its owner's export. */
    async end() {
      hosted.clouds().end(cloud.identity())
      assert.deepEqual(await home.bring(), { later: 15_000 })
      await clock.pass(MINUTE)
    },
    staged: () => folders.flatMap((folder) => (statSync(folder, { throwIfNoEntry: false }) ? readdirSync(folder) : [])),
    asked: (place: typeof here, what: string) =>
      place.asked().flatMap(({ method, url }) => (url.includes(what) ? `${method} ${url.split('/')[3]}` : [])),
  }
}

test('all that was done on an ended Cloud comes home, however long it takes, and replaces nothing before the app opens again', async (t) => {
  const it = await endedCloud(t)
  const { home, clock, cloud, here, request, atCloud, folders } = it
  assert.deepEqual(await home.bring(), { later: 5 * MINUTE })
  const [bot] = await it.bots('cloud')
  const routine = { id: 'r1', botId: bot?.id, title: 'News', prompt: 'Look', every: 1e9 }
  await atCloud('/api/routines', { method: 'POST', json: routine })
  await atCloud('/api/routines', { method: 'POST', json: { ...routine, id: 'r2', enabled: false } })
  await request('/api/cloud-connections/email', { method: 'PUT', json: { accounts: [{ address: 'ana@here.test' }] } })
  await it.end()

  // A killed app left one behind, and another user leads the best folder's name to the person's own backups.
  const [temporary = '', data = ''] = folders
  mkdirSync(data)
  writeFileSync(join(data, 'old.kivbackup'), '')
  const own = mkdtempSync(join(dirname(data), 'own-'))
  writeFileSync(join(own, '2026.kivbackup'), '')
  symlinkSync(own, temporary)
  cloud.wish({ backupMs: 3 * MINUTE })
  const began = clock.now()
  let over = false
  const brought = home.bring().finally(() => {
    over = true
  })
  await it.until(() => readdirSync(data).some((name) => name !== 'old.kivbackup'))
  const [file = '', ...more] = readdirSync(data)
  assert.match(file, /^[\da-f]{16}\.kivbackup$/)
  assert.deepEqual(more, [])
  assert.deepEqual([statSync(data).mode & 0o777, statSync(join(data, file)).mode & 0o777], [0o700, 0o600])
  await it.until(() => over)
  assert.ok(clock.now() - began >= 3 * MINUTE)
  const switches = new Map([
    ['routine:r1', true],
    ['routine:r2', false],
  ])
  const { restored, ...rest } = (await brought) as { restored: string }
  assert.deepEqual([typeof restored, rest], ['string', { switches }])
  assert.deepEqual([readdirSync(data), readdirSync(own)], [[], ['2026.kivbackup']])
  assert.equal(it.asked(cloud, '/auth/logout').length, 1)
  const listed = it.asked(cloud, '/cloud-send/manifest?')
  assert.deepEqual(it.asked(cloud, 'files=0'), listed, 'to read all files first takes longer than a request may')
  assert.equal(listed.length, 1)
  assert.deepEqual(await it.routines(), [])
  const late = await request('/api/bots', { method: 'POST', json: { name: 'Late' } })
  assert.equal(late.status, 503, 'nothing is taken any more that would be gone then')

  await here.stop()
  await here.start()
  assert.deepEqual(await it.bots('here'), await it.bots('cloud'))
  assert.deepEqual(
    (await it.routines()).map(({ enabled }) => enabled),
    [false, false],
  )
  const kept = (await it.connections()).map(({ id }) => id)
  assert.ok(kept.includes('email'), 'this computer keeps its own connections')
  assert.ok(readdirSync(join(here.dataDir, 'replaced')).length, 'what was here is kept aside')
})

test('a backup that this computer is too busy for waits; one that it refuses is fetched anew', async (t) => {
  const it = await endedCloud(t)
  const { home, here, archive } = it
  await it.end()
  const other = archive.hand()
  other.take()
  assert.deepEqual(await home.stage(), { later: 5 * MINUTE }, 'another backup is made or opened here')
  other.letGo()
  it.cloud.wish({ wishes: [{ at: 'GET /api/cloud-send/manifest', times: 1, answer: { proxy: 502 } }] })
  await assert.rejects(home.bring(), { message: 'My Cloud did not list its automations.' })

  const restore = { at: 'POST /api/workspace-backup/restore' }
  here.wish({ wishes: [{ ...restore, times: 2, answer: { status: 409, body: {} } }] })
  const tries = [await home.bring(), await home.bring()]
  assert.deepEqual(tries, [{ later: 5_000 }, { later: 5_000 }])
  assert.equal(other.take(), false)
  assert.ok('restored' in (await home.bring()))
  const exports = () => it.asked(it.cloud, '/workspace-backup/export').length
  assert.equal(exports(), 1)

  here.wish({ wishes: [{ ...restore, answer: { status: 404, body: { error: ' Gone\nalready. ' } } }] })
  await assert.rejects(home.bring(), { message: 'Gone already.' })
  await assert.rejects(home.bring())
  assert.equal(exports(), 3)
  here.wish({ wishes: [{ at: 'POST /api/workspace-backup/preview', answer: { status: 500 } }] })
  await assert.rejects(home.stage(), { message: "This computer could not open My Cloud's backup." })
  assert.deepEqual(it.staged(), [])
})

test('a download that falls silent is given up, and leaves nothing behind', async (t) => {
  const it = await endedCloud(t)
  await it.end()
  it.cloud.wish({ wishes: [{ at: 'GET /api/workspace-backup/download', fate: 'never' }] })
  let over = false
  const brought = assert.rejects(it.home.bring(), { name: 'TimeoutError' }).finally(() => {
    over = true
  })
  await it.until(() => over)
  await brought
  assert.deepEqual(it.staged(), [])
})
