import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { checkFolder } from './folder-check.ts'
import { createFolders } from './folders.ts'

const id = () => crypto.randomUUID()

function open(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'folders-')))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  for (const name of ['plans', 'photos']) mkdirSync(join(home, name))
  writeFileSync(join(home, 'file'), '')
  symlinkSync(join(home, 'plans'), join(home, 'link'))
  const folders = createFolders(async (picked, how) => checkFolder({ picked, home, ...how }))
  const picked = (name: string, more: object = {}) => ({ id: id(), path: join(home, name), write: true, ...more })
  return { home, folders, picked }
}

test('of what the person picks, only whole folders are lent, and home alone when that is meant', async (t) => {
  const { home, folders, picked } = open(t)
  const cases: [expected: string, picked: unknown, homeEdits?: boolean][] = [
    ['plans', picked('plans')],
    // Known by what it is, wherever a link leads.
    ['plans', picked('link')],
    ['plans', picked('plans', { home: true })],
    ['home, read only', picked('', { home: true })],
    ['home', picked('', { home: true }), true],
    ['HOME_OR_ROOT', picked('')],
    ['HOME_OR_ROOT', picked('..', { home: true, path: dirname(home) })],
    ['HOME_OR_ROOT', picked('', { path: '/', system: true })],
    ['NOT_FOLDER', picked('file')],
    ['GONE', picked('nowhere')],
    ['NOT_PICKED', { ...picked('plans'), id: 'mine' }],
    ['NOT_PICKED', { ...picked('plans'), path: 'plans' }],
    ['NOT_PICKED', { ...picked('plans'), write: 'yes' }],
  ]
  for (const [expected, one, homeEdits = false] of cases) {
    const told = await folders.check([one], { homeEdits }).then(
      ([lent]) => `${lent?.home ? 'home' : lent?.name}${lent?.write ? '' : ', read only'}`,
      ({ code }) => code,
    )
    assert.equal(told, expected, JSON.stringify(one))
  }
  assert.equal((await folders.check([picked('plans'), picked('link'), picked('photos')])).length, 2)
  await assert.rejects(folders.check(Array(21).fill(picked('plans'))), { code: 'TOO_MANY' })
})

test('a lent folder that is away is left out and stays lent, and nothing that takes its place is lent for it', async (t) => {
  const { home, folders, picked } = open(t)
  const lent = await folders.check([picked('plans'), picked('photos')])
  const names = (all: readonly { name: string }[]) => all.map(({ name }) => name)
  renameSync(join(home, 'photos'), join(home, 'away'))
  assert.deepEqual(
    [names(await folders.there(lent)), names(await folders.kept(lent))],
    [['plans'], ['plans', 'photos']],
  )
  symlinkSync(join(home, 'away'), join(home, 'photos'))
  assert.deepEqual(names(await folders.there(lent)), ['plans'])
  // An empty folder stands where a drive was.
  assert.deepEqual(await folders.there(lent.map((folder) => ({ ...folder, drive: true }))), [])
  rmSync(join(home, 'photos'))
  writeFileSync(join(home, 'photos'), '')
  await assert.rejects(folders.there(lent), { code: 'NOT_FOLDER' })
  assert.deepEqual(names(await folders.kept(lent)), ['plans'])
})
