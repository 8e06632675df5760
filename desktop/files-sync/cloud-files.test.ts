import assert from 'node:assert/strict'
import fs, { existsSync, mkdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { test } from 'node:test'
import { computerWithFolders as computer, LONG_AGO } from '../../test/support/computer-with-folders.ts'
import type { CloudFilesState } from './files-state.ts'

test('a folder that the person picked is at My Cloud, stays through restarts, and goes when they stop', async (t) => {
  const { open, put, home, copies, site, children, seen } = await computer(t)
  put('Project/a.txt')
  const files = open()
  assert.equal((await files.check(home)).refusal, 'too-broad')
  await assert.rejects(files.share(join(home, 'app')), { message: "This folder can't be shared (app-data)." })
  const { phase, shared } = await files.share(join(home, 'Project'))
  assert.deepEqual(
    [phase, shared.map(({ name, status, files, done }) => [name, status, files, done]), copies()],
    ['idle', [['Project', 'synced', 1, 1]], [1]],
  )
  assert.ok(seen.some(({ phase, shared: [one] }) => phase === 'syncing' && one?.status === 'copying'))
  assert.equal((await files.check(join(home, 'Project'))).refusal, 'already-shared')
  await files.close()

  const again = open()
  assert.equal(again.state().shared[0]?.status, 'copying')
  site.online = false
  const { shared: left } = await again.stopSharing(shared[0]?.id)
  assert.deepEqual([left, copies()], [[], [1]])
  site.online = true
  // The pass after the one that couldn't reach it.
  await again.share(join(home, 'Project')).then(({ shared: [one] }) => again.stopSharing(one?.id))
  await again.close()
  const last = open()
  last.start()
  await last.setOutputs(false)
  last.wake()
  await last.close()
  assert.ok(existsSync(join(home, 'Project/a.txt')))
  assert.ok(children.every((child) => !child.running))
})

test('the person’s word on missing files counts once, also after a restart, and a moved folder is found again', async (t) => {
  const { open, put, home, copies } = await computer(t)
  const names = Array.from({ length: 40 }, (_, at) => `Project/${at}.txt`)
  for (const name of names) put(name)
  const first = open()
  const { id } = (await first.share(join(home, 'Project'))).shared[0] ?? {}
  for (const name of names.slice(0, 12)) rmSync(join(home, name))
  await first.close()

  const files = open()
  const shown = async (asked: Promise<CloudFilesState> | CloudFilesState) => {
    const { status, pendingDeletes, pcPath } = (await asked).shared[0] ?? {}
    return [status, pendingDeletes, pcPath?.slice(home.length + 1), ...copies()]
  }
  // Nobody was asked in this run yet.
  assert.deepEqual(await shown(files.answerDeletes(id, true)), ['confirm-deletes', 12, 'Project', 40])
  assert.deepEqual(await shown(files.answerDeletes(id, true)), ['synced', 0, 'Project', 28])

  renameSync(join(home, 'Project'), join(home, 'Renamed'))
  assert.deepEqual(await shown(files.answerDeletes(id, true)), ['missing', 0, 'Project', 28])
  rmSync(join(home, 'Renamed/20.txt'))
  assert.deepEqual(await shown(files.relocate(id, join(home, 'Renamed'))), ['confirm-deletes', 1, 'Renamed', 28])
  assert.deepEqual(await shown(files.answerDeletes(id, false)), ['synced', 0, 'Renamed', 28])
  await files.close()
})

test('whoever is asked about missing files can answer also while others are on their way', async (t) => {
  const { open, put, home, seen } = await computer(t)
  const names = Array.from({ length: 12 }, (_, at) => `Project/${at}.txt`)
  for (const name of [...names, 'Other/a.txt', 'Third/a.txt']) put(name)
  const files = open()
  await files.share(join(home, 'Project'))
  for (const name of names) rmSync(join(home, name))
  await files.share(join(home, 'Other'))
  put('Project/film.mov')
  seen.length = 0
  await files.share(join(home, 'Third'))
  assert.deepEqual([...new Set(seen.map(({ shared: [project] }) => project?.status))], ['confirm-deletes'])
  await files.close()
})

test('a new folder where a moved one was has a copy of its own', async (t) => {
  const { open, put, home, copyOf, filesIn } = await computer(t)
  const files = open()
  const moved: string[] = []
  for (const year of ['2024', '2025', '2026']) {
    put('Taxes/bill.txt', year)
    const { id = '' } = (await files.share(join(home, 'Taxes'))).shared.at(-1) ?? {}
    renameSync(join(home, 'Taxes'), join(home, year))
    await files.relocate(id, join(home, year))
    moved.push(id)
  }
  assert.deepEqual(
    moved.map((id) => filesIn(copyOf(id))),
    [{ 'bill.txt': '2024' }, { 'bill.txt': '2025' }, { 'bill.txt': '2026' }],
  )
  await files.close()
})

test('My Cloud can lose a copy, refuse a removal, sleep, or be another one', async (t) => {
  const { open, put, home, copies, cloud, site, power, said, world, fetch } = await computer(t)
  put('Project/a.txt')
  put('Other/b.txt')
  const files = open()
  const { shared } = await files.share(join(home, 'Project'))
  await files.share(join(home, 'Other'))
  cloud.wish({ wishes: [{ at: 'DELETE', answer: { status: 500, body: { error: 'broken' } } }] })
  await files.stopSharing(shared[0]?.id)
  put('Other/c.txt')
  assert.equal((await files.answerDeletes('nowhere', true)).shared.length, 1)
  await files.relocate(files.state().shared[0]?.id, join(home, 'Other'))
  assert.deepEqual(copies().sort(), [1, 2], 'the other folder goes on')
  assert.ok(said.some((line) => line.includes('broken')))
  cloud.wish({})

  // It was removed there, by a bot or by another computer.
  const { id } = files.state().shared[0] ?? {}
  await fetch(`${cloud.origin}/api/sync/folders/${id}?keepCloudCopy=0`, { method: 'DELETE', credentials: 'include' })
  await files.relocate(id, join(home, 'Other'))
  assert.deepEqual(copies(), [2])

  power.hold()
  await files.relocate(id, join(home, 'Other'))
  assert.equal(files.state().phase, 'asleep')
  power.woke()
  cloud.endSessions()
  await files.relocate(id, join(home, 'Other'))
  assert.equal(files.state().phase, 'signed-out')

  site.origin = (await world.cloud({ name: 'Another' })).origin
  await files.relocate(id, join(home, 'Other'))
  const [entry] = files.state().shared
  assert.deepEqual([files.state().phase, entry?.status], ['signed-out', 'copying'], 'nothing known of the first counts')
  site.origin = undefined
  await files.relocate(entry?.id, join(home, 'Other'))
  assert.equal(files.state().phase, 'unavailable')
  await files.close()
})

test('bots’ work lies in a folder for each bot and conversation, from the day on which it is wanted', async (t) => {
  const { open, home, workOf, put, filesIn, clock, fetch, cloud } = await computer(t)
  const old = workOf('zelk', 'old')
  mkdirSync(old, { recursive: true })
  writeFileSync(join(old, 'old.md'), 'old')
  utimesSync(join(old, 'old.md'), LONG_AGO, LONG_AGO)
  const files = open()
  const bots = Object(await (await fetch(`${cloud.origin}/api/bots`, { credentials: 'include' })).json()).bots
  const { id, threadId } = bots[0]
  mkdirSync(workOf(id, threadId), { recursive: true })
  const report = join(workOf(id, threadId), 'report.md')
  writeFileSync(report, 'Hello')
  const soon = Date.now() / 1_000 + 1
  utimesSync(report, soon, soon)
  files.start()
  await files.relocate('nowhere', home)
  await files.setOutputs(true)
  for (let turn = 0; turn < 200 && !existsSync(join(home, 'Documents/Zelk/Zelk/Zelk/report.md')); turn += 1)
    await new Promise((done) => setTimeout(done, 10))
  assert.deepEqual(filesIn(join(home, 'Documents')), { 'Zelk/Zelk/Zelk/report.md': 'Hello' })
  assert.equal(files.localFolder('outputs'), join(home, 'Documents/Zelk'))
  // A saved file is at My Cloud once the person has stopped writing to it.
  put('Project/a.txt')
  writeFileSync(join(workOf(id, threadId), 'second.md'), 'Hello')
  const room = t.mock.method(fs, 'statfsSync', () => ({ blocks: 2, bavail: 1, bsize: 1 }))
  syncBuiltinESMExports()
  const { shared, outputs } = await files.share(join(home, 'Project'))
  assert.equal(outputs.problem, 'full')
  room.mock.restore()
  syncBuiltinESMExports()
  writeFileSync(join(home, 'Project/a.txt'), 'newer')
  await files.answerDeletes(shared[0]?.id, false)
  assert.equal(files.state().shared[0]?.status, 'copying')
  assert.ok(clock.waits().some((ms) => ms > 0 && ms <= 2_000))
  // One answer breaks off.
  cloud.wish({ wishes: [{ at: 'GET /api/sync', times: 1, fate: 'cut' }] })
  await files.answerDeletes(shared[0]?.id, false)
  assert.equal(files.state().phase, 'offline')
  await clock.pass(3_000)
  for (let turn = 0; turn < 200 && files.state().phase !== 'idle'; turn += 1)
    await new Promise((done) => setTimeout(done, 10))
  assert.equal(files.state().phase, 'idle')
  await files.close()
})
