import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { sha256 } from './forms.ts'
import { createPackageLibrary } from './library.ts'
import { ACME, catalogOf, made, uuid } from './made-up-catalog.ts'

const DAY_MS = 86_400_000
const owner = { portalOrigin: 'https://portal.example', organizationId: ACME.id, deviceId: uuid(7) }
const refusal = (status: number, retryAfter?: number) => Object.assign(new Error('no'), { status, retryAfter })

interface Disk {
  readonly folder: string
  readonly portal: { readonly served: Map<string, Uint8Array | Error>; pointer: string }
  readonly store: { record: object | null }
}

/** A library with a made-up portal and server around it. A new one on the same disk is the next launch. */
function begin(t: TestContext, before?: Disk) {
  const folder = before?.folder ?? join(mkdtempSync(join(tmpdir(), 'library-')), 'org-library')
  if (!before) t.after(() => rmSync(join(folder, '..'), { recursive: true, force: true }))
  // Files have the time of day.
  const started = Date.now()
  const { now, after, pass, sleep } = createMadeUpClock()
  const portal: Disk['portal'] = before?.portal ?? { served: new Map(), pointer: '' }
  const asked: string[] = []
  const told: string[] = []
  const lines: string[] = []
  const reports: object[] = []
  const store: Disk['store'] = before?.store ?? { record: null }
  const world = { takes: true, holds: async (_: string): Promise<unknown> => undefined, reportFails: false }
  const library = createPackageLibrary({
    folder,
    store: {
      read: async () => store.record,
      async write(record) {
        store.record = record
      },
    },
    async fetchBytes(route, maxBytes, { generation, body }) {
      const name = route.replace('/api/desktop/library', '')
      if (body) {
        if (world.reportFails) throw refusal(500)
        reports.push(body)
        await world.holds(name)
        return new Uint8Array()
      }
      asked.push(`${name.slice(0, 10)} ≤${maxBytes} in ${generation}`)
      await world.holds(name)
      const answer = portal.served.get(name) ?? refusal(404)
      if (answer instanceof Error) throw answer
      return answer
    },
    async relay(given) {
      told.push(given ? String(Object(given).digest).slice(0, 6) : 'none')
      if (!world.takes) throw new Error('refused')
    },
    appVersion: '1.2.3',
    clock: { after, now: () => started + now() },
    log: (line) => lines.push(line),
  })

  return {
    ...{ library, folder, portal, asked, told, lines, reports, store, world, pass, sleep },
    /** Has the portal publish these, and answers the first letters of the catalog's digest. */
    publish(packages: readonly ReturnType<typeof made>[], more: object = {}) {
      const bytes = Buffer.from(
        JSON.stringify(
          catalogOf(
            packages.map(({ entry }) => entry),
            more,
          ),
        ),
      )
      portal.served.set('', bytes)
      for (const { release, bytes } of packages) portal.served.set(`/blobs/${release.sha256}`, bytes)
      portal.pointer = sha256(bytes)
      return portal.pointer.slice(0, 6)
    },
    look: (more: object = {}) =>
      library.synchronized({
        ...{ identity: owner, capable: true, generation: 1 },
        pointer: { version: 1, digest: portal.pointer },
        ...more,
      }),
    says: (digest: string, packages: readonly object[]) =>
      library.receive({}, { type: 'marlzelk:managed-library-state', digest, packages }),
    blobs: () => (existsSync(join(folder, 'blobs')) ? readdirSync(join(folder, 'blobs')).sort() : []),
    done: () => [asked.splice(0).length, told.splice(0)] as const,
  }
}

const fileOf = ({ release }: ReturnType<typeof made>) => `${release.sha256}.json`

test('what is published is here by its very bytes, and asked for once', async (t) => {
  const it = begin(t)
  const [one, two] = [made(1), made(2)]
  const off = made(3, { mode: 'off' })
  const newer = made(4)
  Object.assign(newer.entry.release, { formatVersion: 4 })
  const digest = it.publish([one, off, newer, two])
  await it.look()
  assert.deepEqual(it.asked, [
    ' ≤262144 in 1',
    ...[one, two].map(({ release }) => `/blobs/${release.sha256.slice(0, 3)} ≤${release.sizeBytes} in 1`),
  ])
  assert.deepEqual([it.told, it.blobs()], [[digest], [fileOf(one), fileOf(two)].sort()])
  assert.deepEqual(it.store.record, { ...owner, libraryVersion: 1, digest: it.portal.pointer })
  assert.equal(statSync(join(it.folder, 'catalog.json')).mode & 0o777, 0o600)
  assert.equal(sha256(readFileSync(join(it.folder, 'catalog.json'))), it.portal.pointer)
  it.done()
  await it.look()
  assert.deepEqual(it.done(), [0, []])

  // The next launch, before there is a network. Another sign-in's is none of its matter.
  const next = begin(t, it)
  for (const other of [{ deviceId: uuid(8) }, { portalOrigin: 'https://other.example' }, { expiresAt: 1 }])
    await next.library.restore({ ...owner, expiresAt: Number.MAX_SAFE_INTEGER, ...other })
  assert.deepEqual(next.done(), [0, []])
  await next.library.restore({ ...owner, expiresAt: Number.MAX_SAFE_INTEGER })
  assert.deepEqual(next.done(), [0, [digest]])
  await next.library.runtimeReady()
  assert.deepEqual(next.done(), [0, [digest]])
  writeFileSync(join(it.folder, 'catalog.json'), 'changed')
  const third = begin(t, it)
  await third.library.restore({ ...owner, expiresAt: Number.MAX_SAFE_INTEGER })
  assert.deepEqual(
    [third.told, third.lines],
    [[], ['organization library: the saved catalog did not match its record; ignoring it']],
  )
})

test('a package with a changed byte is never here, and asked for again later', async (t) => {
  const it = begin(t)
  const [good, bad] = [made(1), made(2)]
  it.publish([bad, good])
  it.portal.served.set(`/blobs/${bad.release.sha256}`, Buffer.from('Package 2'))
  await it.look()
  assert.deepEqual([it.blobs(), it.told.length], [[fileOf(good)], 1])
  assert.doesNotMatch(it.lines.join(), /Package 2/)
  it.done()
  await it.pass(49_000)
  await it.look()
  assert.deepEqual(it.done(), [0, []])
  it.portal.served.set(`/blobs/${bad.release.sha256}`, bad.bytes)
  await it.pass(1_000)
  await it.look()
  assert.deepEqual([it.done(), it.blobs()], [[1, []], [fileOf(good), fileOf(bad)].sort()])

  // On this disk, too: found as soon as there is anything new.
  writeFileSync(join(it.folder, 'blobs', fileOf(bad)), 'Package 2')
  it.publish([bad, good], { libraryVersion: 2 })
  await it.look()
  assert.equal(readFileSync(join(it.folder, 'blobs', fileOf(bad)), 'utf8'), 'package 2')
})

test('a catalog that can’t be had or read leaves the last one in force; the bytes served count, whatever was announced', async (t) => {
  const it = begin(t)
  const digest = it.publish([made(1)])
  await it.look()
  it.done()
  const before = it.store.record
  const bad = [
    refusal(502),
    Buffer.from('{}'),
    Buffer.from(JSON.stringify(catalogOf([], { organization: { ...ACME, id: uuid(5) } }))),
  ]
  for (const [at, answer] of bad.entries()) {
    it.portal.served.set('', answer)
    it.portal.pointer = String(at).repeat(64)
    await it.look()
    assert.deepEqual(it.done(), [1, []])
    await it.look()
    assert.deepEqual([it.done(), it.store.record], [[0, []], before])
  }
  const next = it.publish([made(1), made(2)])
  const served = it.portal.pointer
  it.portal.pointer = 'f'.repeat(64)
  await it.look()
  assert.deepEqual([it.done(), Object(it.store.record).digest], [[2, [next]], served])
  it.portal.pointer = served
  await it.look()
  assert.deepEqual(it.done(), [0, []])
  assert.notEqual(next, digest)
})

test('a portal with too much to do is left alone for as long as it asks', async (t) => {
  const it = begin(t)
  const [one, two] = [made(1), made(2)]
  it.publish([one, two])
  it.portal.served.set(`/blobs/${one.release.sha256}`, refusal(429, 120))
  await it.look()
  assert.equal(it.done()[0], 2)
  it.portal.served.set(`/blobs/${one.release.sha256}`, one.bytes)
  await it.pass(119_000)
  await it.look()
  assert.equal(it.done()[0], 0)
  await it.pass(1_000)
  await it.look()
  assert.equal(it.done()[0], 2)
})

test('what failed while this computer’s time ran ahead is tried again once that is right', async (t) => {
  for (const failure of [refusal(404), refusal(429, 120)]) {
    const it = begin(t)
    const one = made(1)
    it.publish([one])
    it.portal.served.set(`/blobs/${one.release.sha256}`, failure)
    it.sleep(40 * DAY_MS)
    await it.look()
    it.portal.served.set(`/blobs/${one.release.sha256}`, one.bytes)
    it.sleep(-40 * DAY_MS)
    await it.look()
    assert.deepEqual(it.blobs(), [fileOf(one)])
  }
})

test('taken back, nothing of it is left, however far it had come; files of the server stay', async (t) => {
  for (const moment of ['whole', 'catalog', 'package']) {
    const it = begin(t)
    mkdirSync(join(it.folder, 'blobs'), { recursive: true })
    for (const own of ['installed.json', 'blobs/notes.txt']) writeFileSync(join(it.folder, own), 'the server’s')
    it.publish([made(1)])
    const late = Promise.withResolvers<void>()
    it.world.holds = async (name) =>
      name.startsWith('/blobs') === (moment === 'package') && moment !== 'whole' && late.promise
    const looking = it.look()
    if (moment === 'whole') await looking
    else await it.pass(0)
    const cleared = it.library.clear()
    late.resolve()
    await Promise.all([looking, cleared])
    await it.library.runtimeReady()
    assert.deepEqual([readdirSync(it.folder).sort(), it.blobs()], [['blobs', 'installed.json'], ['notes.txt']], moment)
    assert.deepEqual([it.store.record, it.told.at(-1)], [null, moment === 'whole' ? 'none' : undefined], moment)
  }
  const never = begin(t)
  await never.look({ capable: false })
  await never.look({ capable: undefined })
  assert.deepEqual([never.done(), existsSync(never.folder)], [[0, []], false])
})

test('a package that no catalog names any more stays for a week', async (t) => {
  const it = begin(t)
  const [one, two] = [made(1), made(2)]
  it.publish([one, two])
  await it.look()
  it.publish([two])
  await it.look()
  await it.pass(6 * DAY_MS)
  await it.look()
  assert.equal(it.blobs().length, 2)
  await it.pass(DAY_MS + 60_000)
  await it.look()
  assert.deepEqual(it.blobs(), [fileOf(two)])
})

test('a server that doesn’t take the catalog gets it again, and the log says so once', async (t) => {
  const it = begin(t)
  const digest = it.publish([])
  it.world.takes = false
  await it.look()
  await it.look()
  assert.deepEqual([it.done(), it.lines.length], [[1, [digest, digest]], 1])
  it.world.takes = true
  await it.look()
  await it.look()
  assert.deepEqual(it.done(), [0, [digest]])

  // What another sign-in brought is taken from the server first.
  await it.look({ identity: { ...owner, deviceId: uuid(8) } })
  assert.deepEqual(it.told, ['none', digest])
})

test('the portal hears what became of its packages: the newest state alone, once', async (t) => {
  const it = begin(t)
  it.publish([made(1)])
  await it.look()
  const digest = it.portal.pointer
  const installed = { packageId: uuid(1), release: '1.0.0', sha256: 'a'.repeat(64), state: 'installed' }
  assert.equal(it.library.receive({}, { type: 'another' }), false)
  assert.equal(it.says('f'.repeat(64), [installed]), true)
  assert.equal(it.says(digest, []), true)
  it.says(digest, [installed])
  const heard = Promise.withResolvers<void>()
  it.world.holds = async (name) => name === '/report' && heard.promise
  await it.pass(4_999)
  assert.deepEqual(it.reports, [])
  await it.pass(1)
  assert.deepEqual(it.reports.splice(0), [{ libraryVersion: 1, digest, appVersion: '1.2.3', packages: [installed] }])
  await it.look()
  heard.resolve()
  await it.look()
  await it.pass(60_000)
  assert.deepEqual(it.reports, [])

  it.world.reportFails = true
  it.says(digest, [])
  await it.pass(60_000)
  it.world.reportFails = false
  await it.pass(60_000)
  assert.deepEqual(it.reports, [])
  await it.look()
  await it.pass(5_000)
  assert.equal(it.reports.splice(0).length, 1)

  // The first of a run waits until the portal was reached.
  const next = begin(t, it)
  await next.library.restore({ ...owner, expiresAt: Number.MAX_SAFE_INTEGER })
  next.says(digest, [])
  await next.pass(60_000)
  assert.deepEqual(next.reports, [])
  await next.look()
  await next.pass(5_000)
  assert.equal(next.reports.length, 1)
  await next.library.clear()
  next.says(digest, [installed])
  await next.pass(60_000)
  assert.equal(next.reports.length, 1)
})
