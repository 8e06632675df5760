import assert from 'node:assert/strict'
import { test } from 'node:test'
import { libraryRoute, offersPackages, readCatalog, readInstallState, readPointer } from './forms.ts'
import { ACME, catalogOf, made, uuid } from './made-up-catalog.ts'

const read = (value: unknown, organization = ACME.id) =>
  readCatalog(Buffer.from(typeof value === 'string' ? value : JSON.stringify(value)), organization)
const { entry, release } = made(1)

test('of a catalog, whatever is malformed is left out alone, and all that isn’t known', () => {
  const spoiled = [
    { ...entry, mode: 'pinned' },
    { ...entry, name: 'Bell\u0007' },
    { ...entry, packageId: [uuid(1)] },
    { ...entry, tagline: '' },
    { ...entry, ref: 'Acme/Sales' },
    { ...entry, publisher: { ...entry.publisher, self: 'no' } },
    { ...entry, contents: { ...entry.contents, bots: -1 } },
    { ...entry, contents: { ...entry.contents, botNames: Array(13).fill('Ben') } },
    { ...entry, withdrawnReleases: [{ version: '1.0', sha256: 'a'.repeat(64) }] },
    { ...entry, release: { ...release, sizeBytes: 4 * 2 ** 20 + 1 } },
    { ...entry, release: { ...release, sha256: release.sha256.toUpperCase() } },
    { ...entry, release: { ...release, notes: 'a\ttab' } },
  ]
  const newer = made(2, { mode: 'off', release: { ...release, formatVersion: 4 } }).entry
  const gone = made(3, { release: null }).entry
  const all = [...spoiled, { ...entry, mirror: 'https://elsewhere' }, { ...entry, name: 'Twice' }, newer, gone]
  const catalog = read(catalogOf(all, { truncated: true, more: 1 }))
  assert.deepEqual(catalog, catalogOf([entry, newer, gone], { truncated: true }))
})

test('a malformed list of packages, or another organization’s, is none', () => {
  const hundred = Array(100).fill(entry)
  assert.equal(read(catalogOf(hundred))?.packages.length, 1)
  const refused = [
    '',
    '{',
    [],
    catalogOf([entry], { format: 'marlzelk.library' }),
    catalogOf([entry], { version: 2 }),
    catalogOf([entry], { libraryVersion: -1 }),
    catalogOf([entry], { organization: { ...ACME, name: '' } }),
    catalogOf({ entry }),
    catalogOf([...hundred, entry]),
  ]
  for (const value of refused) assert.equal(read(value), undefined, JSON.stringify(value).slice(0, 80))
  assert.equal(read(catalogOf([entry]), uuid(9)), undefined)
  assert.equal(readCatalog(Buffer.from([0xff, 0xfe]), ACME.id), undefined)
})

test('the portal learns what became of each package, and none of the server’s own words', () => {
  const digest = 'd'.repeat(64)
  const one = { packageId: uuid(1), release: '1.0.0', sha256: digest, state: 'installed' }
  const failed = { ...one, packageId: uuid(2), state: 'failed', edited: false, reason: 'import_failed' }
  const others = [{ ...one, state: 'exploded' }, { ...one, reason: 'at /home/ana' }, null]
  const state = readInstallState({ digest, packages: [...others, { ...one, path: '/home/ana' }, one, failed] })
  assert.deepEqual(state, { digest, packages: [one, failed] })
  const many = Array.from({ length: 150 }, (_, at) => ({ ...one, packageId: uuid(at) }))
  assert.equal(readInstallState({ digest, packages: many })?.packages.length, 100)
  for (const bad of [
    { digest: 'nope', packages: [] },
    { digest, packages: 'all' },
  ])
    assert.equal(readInstallState(bad), undefined)
})

test('a portal has packages only where it says so, and at its own few routes', () => {
  const config = (library: unknown) => ({ capabilities: { library } })
  assert.deepEqual([1, true, 0, '1', undefined].map(config).map(offersPackages), [true, false, false, false, false])
  const digest = 'd'.repeat(64)
  assert.deepEqual(readPointer({ version: 3, digest, more: 1 }), { version: 3, digest })
  for (const pointer of [null, { version: -1, digest }, { version: 1, digest: digest.toUpperCase() }])
    assert.equal(readPointer(pointer), undefined)
  const at = '/api/desktop/library'
  assert.deepEqual(
    [at, `${at}/report`, `${at}/blobs/${digest}`].map((route) => libraryRoute(route)?.method),
    ['GET', 'POST', 'GET'],
  )
  const others = [`${at}/`, `${at}?x=1`, `${at}/blobs/../session`, `${at}/blobs/${digest}0`, `https://x${at}`]
  for (const route of others) assert.equal(libraryRoute(route), undefined, route)
})
