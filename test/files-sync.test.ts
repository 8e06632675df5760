import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { CloudFilesState } from '../desktop/files-sync/files-state.ts'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

const MANY = 150

test('a folder goes to My Cloud and a bot’s work comes down, however often the app is killed, and edits stand', async (t) => {
  const { world, home, start } = await startWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  const folder = join(home.folder, 'Project')
  mkdirSync(folder)
  for (let number = 0; number < MANY; number += 1) writeFileSync(join(folder, `${number}.txt`), `${number}`)
  const copies = join(cloud.dataDir, 'shared-folders/copies')
  const textsIn = (place: string) =>
    Object.fromEntries(readdirSync(place).map((name) => [name, readFileSync(join(place, name), 'utf8')]))
  const sent = () =>
    existsSync(copies) ? readdirSync(copies).flatMap((id) => readdirSync(join(copies, id))).length : 0

  let app = await start()
  const files = () => app.page.run('fwb.cloudAccount.files.state()') as Promise<CloudFilesState>
  const becomes = (status: string) => until(status, async () => (await files()).shared[0]?.status === status)
  await app.signIn('ana@example.com')
  await app.becomes('connected')
  async function press(words: string) {
    await app.page.run(`location.href = '/settings/lending'`).catch(() => {})
    app.page = await app.pages.showing(words)
    await app.page.run(`[...document.querySelectorAll('button')].find((one) => one.innerText === '${words}').click()`)
  }
  await press('Share…')
  const picker = await app.pages.showing('Show hidden files')
  void picker
    .run(`document.querySelector('#path').value = '${folder}'; document.querySelector('#finish').click()`)
    .catch(() => {})

  // What was sent before each death counts.
  for (const part of [0.2, 0.6]) {
    await until('some files there', () => sent() > MANY * part)
    app.app.kill('SIGKILL')
    await app.app.ended
    app = await start()
  }
  await becomes('synced')
  assert.deepEqual(textsIn(join(copies, readdirSync(copies)[0] ?? '')), textsIn(folder))

  const owner = await ownerAt(world, cloud)
  const { bots } = (await owner.call('GET', '/api/bots?messages=0')).body as {
    bots: { id: string; threadId: string }[]
  }
  const [bot] = bots
  async function has(text: string) {
    const message = { text, threadId: bot?.threadId, sendId: randomUUID() }
    assert.ok((await owner.call('POST', `/api/bots/${bot?.id}/messages`, message)).ok)
  }
  const work = join(home.folder, 'Documents/Zelk/Zelk/Zelk')
  await has('save report.md Hello')
  await until('the report', () => existsSync(join(work, 'report.md')))
  writeFileSync(join(work, 'report.md'), 'mine')
  await has('save report.md Hello again')
  // What has come only half has a hidden name, also for the moment in which it gets its own.
  const come = () => readdirSync(work).filter((name) => !name.startsWith('.')).length
  await until('the newer one beside it', () => come() === 2 && readdirSync(work).length === 2)
  assert.deepEqual(Object.values(textsIn(work)).sort(), ['Hello again', 'mine'])
  assert.equal(readFileSync(join(work, 'report.md'), 'utf8'), 'mine')

  for (let number = 0; number < MANY / 3; number += 1) rmSync(join(folder, `${number}.txt`))
  await becomes('confirm-deletes')
  assert.equal(sent(), MANY)
  await press('Remove them there')
  await becomes('synced')
  assert.equal(sent(), MANY - MANY / 3)

  for (const more of [1, 2]) {
    await app.account('signOut')
    await app.signIn('ana@example.com')
    writeFileSync(join(folder, `more ${more}.txt`), 'more')
    await until('what was saved after signing in again', () => sent() === MANY - MANY / 3 + more)
  }
})
