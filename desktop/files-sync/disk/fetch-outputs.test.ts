import assert from 'node:assert/strict'
import { existsSync, linkSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { TrashItem } from '../landing.ts'
import { foldersAndCloud } from '../made-up-folders.ts'
import { createSyncClient } from '../sync-client.ts'
import { fetchOutputs } from './fetch-outputs.ts'
import { openSyncState } from './sync-state.ts'

const GIGABYTE = 2 ** 30
const beside = (path: string) => path.includes('(new from My Cloud, ')

async function botsWork(t: TestContext) {
  const sides = await foldersAndCloud(t)
  const work = sides.workOf('zelk', 'reports')
  mkdirSync(work, { recursive: true })
  const client = createSyncClient({ origin: sides.cloud.origin, fetch: sides.fetch })
  const id = (await client.summary()).folders[0]?.id ?? ''
  const state = openSyncState(join(sides.home, 'state.db'), { log: assert.fail })
  t.after(state.close)
  const local = join(sides.home, 'Documents/Zelk/Zelk/Reports')
  const marked: string[] = []
  const pass = (more: { freeBytes?: number; trashItem?: TrashItem; platform?: NodeJS.Platform } = {}) => {
    const { freeBytes = 100 * GIGABYTE, ...rest } = more
    return fetchOutputs({
      ...{ client, state, folderId: id, local, platform: 'linux', trashItem: sides.trashItem },
      now: () => Date.now() + 10_000,
      freeBytes: () => freeBytes,
      async markDownloaded(file) {
        marked.push(file)
      },
      ...rest,
    })
  }
  return {
    ...sides,
    ...{ id, state, local, marked, pass, work },
    bot: (path: string, text = path) => sides.put(join(work, path), text),
    person: (path: string, text: string) => sides.put(join(local, path), text),
    here: () =>
      Object.fromEntries(Object.entries(sides.filesIn(local)).filter(([path]) => !path.includes('.kiv-sync-'))),
    downloads: () => sides.cloud.asked().filter(({ url }) => url.includes('/file?')).length,
  }
}

test('a bot’s work lies among the person’s documents, without what tools would obey', async (t) => {
  const { bot, pass, here, marked, work, local } = await botsWork(t)
  for (const path of ['report.md', 'sub/table.csv', '.mcp.json', '.Claude/settings.json', 'sub/.git']) bot(path)
  // By these alone, git would take the folder for its own, and run what stands in "config".
  const bare = ['config', 'objects/a', 'refs/a']
  for (const path of ['HEAD', ...bare]) bot(`sub/${path}`, 'ref: refs/heads/main')
  assert.equal((await pass()).status, 'synced')
  const all = ['report.md', ...bare.map((path) => `sub/${path}`), 'sub/table.csv']
  assert.deepEqual(Object.keys(here()), all)
  assert.equal(marked.length, all.length)
  rmSync(join(work, 'report.md'))
  await pass()
  assert.deepEqual(Object.keys(here()), all, 'nothing here is removed')
  rmSync(local, { recursive: true })
  await pass()
  assert.equal(existsSync(local), false, 'what the person removed stays away')
  bot('new.md')
  await pass()
  assert.deepEqual(Object.keys(here()), ['new.md'])
})

test('what the person wrote stands, however often the bot writes its own version', async (t) => {
  const { bot, person, pass, here, trashed, downloads } = await botsWork(t)
  bot('draft.md', 'one')
  bot('report.md', 'one')
  await pass()
  person('draft.md', 'mine')
  for (const text of ['two', 'three', 'four']) {
    bot('draft.md', text)
    bot('report.md', text)
    await pass()
    await pass()
  }
  const { 'draft.md': draft, 'report.md': report, ...others } = here()
  assert.deepEqual([draft, report], ['mine', 'four'])
  assert.deepEqual(Object.values(others).sort(), ['four', 'three', 'two'])
  assert.ok(Object.keys(others).every(beside))
  assert.deepEqual(trashed, ['one', 'two', 'three'])
  assert.equal(downloads(), 8)

  person('draft.md', 'four')
  await pass()
  bot('draft.md', 'five')
  await pass()
  assert.equal(here()['draft.md'], 'five', 'once both had the same, it is the bot’s again')
})

test('a save in the very moment in which a newer version lands is kept', async (t) => {
  const { bot, person, pass, here, trashItem, local } = await botsWork(t)
  bot('report.md', 'one')
  await pass()
  bot('report.md', 'two')
  const beforeLook: TrashItem = async (path, as) => {
    person('report.md', 'saved just before')
    await trashItem(path, as)
  }
  await pass({ trashItem: beforeLook })
  assert.deepEqual(here(), { 'report.md': 'saved just before' })
  await pass()
  assert.deepEqual(Object.values(here()).sort(), ['saved just before', 'two'])

  bot('notes.md', 'one')
  await pass()
  bot('notes.md', 'two')
  const afterLook: TrashItem = async (path, as) => {
    await trashItem(path, as)
    person('notes.md', 'saved just after')
  }
  await pass({ trashItem: afterLook })
  assert.equal(here()['notes.md'], 'saved just after')
  assert.ok(!readdirSync(local).some((name) => name.includes('.kiv-sync-')))
})

test('a trash that takes nothing keeps the old version in its place, and is told after three passes', async (t) => {
  const { bot, pass, here } = await botsWork(t)
  bot('report.md', 'one')
  await pass()
  bot('report.md', 'two')
  const trashItem = () => Promise.reject(new Error('There is no trash'))
  await pass({ trashItem })
  await pass({ trashItem })
  const { status, problem } = await pass({ trashItem })
  assert.deepEqual([status, problem, here()], ['problem', 'report.md: There is no trash', { 'report.md': 'one' }])
  assert.equal((await pass()).status, 'synced')
})

test('the disk keeps a gigabyte for itself', async (t) => {
  const { bot, pass, downloads } = await botsWork(t)
  bot('a.txt', 'ab')
  const { status, waitingBytes } = await pass({ freeBytes: GIGABYTE + 1 })
  assert.deepEqual([status, waitingBytes, downloads()], ['waiting', 2, 0])
  assert.equal((await pass({ freeBytes: GIGABYTE + 2 })).status, 'synced')
})

test('no path leads out of the folder, and names of many scripts and letter cases all come down', async (t) => {
  const { bot, pass, here, local, home, work, downloads } = await botsWork(t)
  const outside = join(home, 'private')
  mkdirSync(outside)
  mkdirSync(local, { recursive: true })
  symlinkSync(outside, join(local, 'sub'))
  const long = `${'報'.repeat(81)}.md`
  for (const path of ['sub/a.txt', long]) bot(path)
  // An empty folder of the person's has the name, as a file that differs in case would on other disks.
  mkdirSync(join(local, 'Data'))
  bot('Data', 'a file')
  const results = [await pass(), await pass(), await pass()]
  assert.equal(results[2]?.problem, 'sub/a.txt: sub/a.txt goes through a link or a file on this computer.')
  assert.deepEqual(readdirSync(outside), [])
  assert.deepEqual(Object.values(here()).sort(), ['a file', long])
  assert.ok(Object.keys(here()).some((path) => path.startsWith('Data (new from My Cloud')))

  // On a disk that ignores case, this is the file that is there.
  writeFileSync(join(local, 'plan.md'), 'a plan')
  bot('plan.md', 'a plan')
  await pass()
  rmSync(join(work, 'plan.md'))
  bot('Plan.md', 'a plan')
  const before = downloads()
  await pass({ platform: 'win32' })
  assert.deepEqual([here()['plan.md'], downloads()], ['a plan', before])
})

test('a download that was cut off right after it had its name counts as landed', async (t) => {
  const { bot, pass, here, local, downloads } = await botsWork(t)
  bot('report.md', 'one')
  await pass()
  linkSync(join(local, 'report.md'), join(local, '.report.md.kiv-sync-1a2b3c4d'))
  bot('report.md', 'two')
  assert.equal((await pass()).status, 'synced')
  assert.deepEqual([here(), downloads()], [{ 'report.md': 'two' }, 2])
})
