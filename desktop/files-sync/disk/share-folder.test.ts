import assert from 'node:assert/strict'
import { linkSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { foldersAndCloud } from '../made-up-folders.ts'
import { createSyncClient } from '../sync-client.ts'
import { type DeletesAnswer, shareFolder } from './share-folder.ts'
import { openSyncState } from './sync-state.ts'

/** So much later, nobody writes to any file any more. */
const LATER_MS = 10_000

async function sharedFolder(t: TestContext) {
  const sides = await foldersAndCloud(t)
  const local = join(sides.home, 'Project')
  mkdirSync(local)
  const meanwhile = { commit() {} }
  const client = createSyncClient({
    origin: sides.cloud.origin,
    async fetch(url, init) {
      if (url.endsWith('/commit')) meanwhile.commit()
      return sides.fetch(url, init)
    },
    chunkBytes: 8,
    minChunkBytes: 4,
  })
  const about = { computerId: 'laptop', computerName: 'Laptop', pcPath: local, name: 'Project' }
  const { id } = await client.register(about)
  const state = openSyncState(join(sides.home, 'state.db'), { log: assert.fail })
  t.after(state.close)
  const uploads = () => sides.cloud.asked().filter(({ url }) => url.endsWith('/uploads')).length
  const pass = (more: { answer?: DeletesAnswer; asksFirst?: boolean; goesOn?: () => boolean } = {}) =>
    shareFolder({ client, state, folderId: id, local, now: () => Date.now() + LATER_MS, ...more })
  return {
    ...sides,
    /** What happens while a file is on its way. */
    meanwhile,
    local,
    state,
    id,
    uploads,
    pass,
    put: (path: string, text?: string) => sides.put(join(local, path), text ?? path),
    remove(...paths: readonly string[]) {
      for (const path of paths) rmSync(join(local, path))
    },
    there: () => sides.filesIn(sides.copyOf(id)),
  }
}

test('a folder goes to My Cloud once, and what the person wrote wins over what a bot made of it', async (t) => {
  const { put, pass, there, uploads, copyOf, id, local } = await sharedFolder(t)
  put('brief.docx', 'the person’s')
  put('notes/plan.md', 'a plan')
  put('empty.txt', '')
  put('node_modules/x.js')
  assert.deepEqual(await pass(), {
    ...{ status: 'synced', files: 3, done: 3, waitingBytes: 0, pendingDeletes: 0, problem: null },
    ...{ unfinished: false, againInMs: undefined },
  })
  const whole = { 'brief.docx': 'the person’s', 'empty.txt': '', 'notes/plan.md': 'a plan' }
  assert.deepEqual(there(), whole)
  await pass()
  assert.equal(uploads(), 3)

  writeFileSync(join(copyOf(id), 'brief.docx'), 'a bot’s')
  writeFileSync(join(copyOf(id), 'bot-made.md'), 'a bot’s')
  renameSync(join(local, 'notes/plan.md'), join(local, 'notes/Plan.md'))
  assert.equal((await pass()).status, 'synced')
  const { 'notes/plan.md': plan, ...others } = whole
  assert.deepEqual(there(), { ...others, 'bot-made.md': 'a bot’s', 'notes/Plan.md': plan })
})

test('a file that can’t be read keeps no other back, and never counts as sent', async (t) => {
  const { put, pass, there, local } = await sharedFolder(t)
  put('plan.md')
  // "é" and "è" as old computers wrote them.
  for (const letter of [0xe9, 0xe8])
    writeFileSync(Buffer.concat([Buffer.from(`${local}/caf`), Buffer.from([letter])]), 'a menu')
  const results = [await pass(), await pass(), await pass()]
  assert.deepEqual(
    results.map(({ status, done }) => [status, done]),
    [
      ['copying', 1],
      ['copying', 1],
      ['problem', 1],
    ],
  )
  assert.equal(results[2]?.problem, 'caf\ufffd: It can’t be read.')
  assert.deepEqual(there(), { 'plan.md': 'plan.md' })
})

test('files that are gone at once stay at My Cloud until the person has said so, for just those', async (t) => {
  const { put, pass, there, remove } = await sharedFolder(t)
  const names = Array.from({ length: 40 }, (_, at) => `${at}.txt`)
  const left = () => Object.keys(there()).length
  for (const name of names) put(name)
  await pass()
  remove('0.txt')
  assert.deepEqual([(await pass()).status, left()], ['synced', 39])

  remove(...names.slice(1, 13))
  const asked = await pass()
  assert.deepEqual([asked.status, asked.pendingDeletes, left()], ['confirm-deletes', 12, 39])
  remove('13.txt')
  const more = await pass({ answer: { remove: 12 } })
  assert.deepEqual([more.status, more.pendingDeletes, left()], ['confirm-deletes', 13, 39], 'one more than was shown')
  assert.deepEqual([(await pass({ answer: { remove: 13 } })).status, left()], ['synced', 26])

  // Some came back meanwhile: too few are missing to ask about, and still none is to go.
  remove(...names.slice(14, 26))
  for (const name of names.slice(14, 20)) put(name)
  assert.deepEqual([(await pass({ answer: 'keep' })).status, left()], ['synced', 26])
  assert.deepEqual([(await pass()).status, left()], ['synced', 26])

  remove('30.txt')
  assert.deepEqual([(await pass({ asksFirst: true })).pendingDeletes, left()], [1, 26], 'it may be another folder')
})

test('a folder that is away or half there removes nothing, nor do links', async (t) => {
  const { put, pass, there, home, local, state, id } = await sharedFolder(t)
  for (const path of ['a.txt', 'b.txt', 'sub/c.txt']) put(path)
  await pass()
  const whole = there()
  const aside = join(home, 'elsewhere')
  renameSync(join(local, 'sub'), aside)
  symlinkSync(aside, join(local, 'sub'))
  linkSync(join(local, 'a.txt'), join(home, 'second name'))
  assert.deepEqual([(await pass()).status, there()], ['synced', whole])

  renameSync(local, join(home, 'Renamed'))
  assert.deepEqual([(await pass()).status, there()], ['missing', whole])
  symlinkSync(join(home, 'Renamed'), local)
  assert.equal((await pass()).status, 'missing', 'a link is another folder')
  rmSync(local)

  // Its drive is pulled out while it is read.
  mkdirSync(local)
  const { base } = state
  state.base = (folder) => {
    renameSync(local, join(home, 'drive'))
    mkdirSync(local)
    return base(folder)
  }
  assert.deepEqual([(await pass()).status, there()], ['missing', whole])
  assert.equal(state.base(id).size, 3)
})

test('a full Cloud takes what fits, and a long film lets other folders have their turn', async (t) => {
  const { put, pass, there, cloud } = await sharedFolder(t)
  const reserve = 2 * 2 ** 30
  put('small.txt', 'small')
  put('large.txt', 'x'.repeat(100))
  cloud.wish({ disk: { freeBytes: reserve + 50, volumeBytes: reserve } })
  const full = await pass()
  assert.deepEqual([full.status, full.waitingBytes, Object.keys(there())], ['waiting', 100, ['small.txt']])

  cloud.wish({})
  let parts = 5
  const first = await pass({ goesOn: () => parts-- > 0 })
  assert.deepEqual([first.status, first.unfinished, first.done], ['copying', true, 1])
  assert.equal((await pass()).status, 'synced')
  const sent = cloud.asked().filter(({ method }) => method === 'PUT')
  assert.equal(sent.length, 14, 'no part went twice')
})

test('what My Cloud refuses shows after three passes, and a bot that is quicker doesn’t win', async (t) => {
  const { put, pass, cloud, there, meanwhile, copyOf, id } = await sharedFolder(t)
  put('report.md')
  cloud.wish({ wishes: [{ at: 'PUT /api/sync/uploads', answer: { status: 423, body: { error: 'File is locked' } } }] })
  const results = [await pass(), await pass(), await pass()]
  assert.deepEqual(
    results.map(({ status, problem }) => [status, problem]),
    [
      ['copying', null],
      ['copying', null],
      ['problem', 'report.md: File is locked'],
    ],
  )
  cloud.wish({})
  assert.deepEqual([(await pass()).status, there()], ['synced', { 'report.md': 'report.md' }])

  put('report.md', 'the person’s')
  let changes = 0
  const change = () => writeFileSync(join(copyOf(id), 'report.md'), `a bot’s ${changes++}`)
  meanwhile.commit = () => void (changes < 1 && change())
  assert.deepEqual([(await pass()).status, there()], ['synced', { 'report.md': 'the person’s' }])
  meanwhile.commit = change
  put('report.md', 'the person’s again')
  assert.equal((await pass()).status, 'copying', 'it is tried again at the next pass')
})
