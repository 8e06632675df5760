import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { thinReplaced } from './replaced.ts'
import { openStore } from './store.ts'
import { openWorkspace } from './workspace.ts'

test('of what many returns replaced, all is kept once', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'replaced-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const open = (copy: string) =>
    openWorkspace({
      dataDir: join(folder, 'replaced', copy),
      now: () => 0,
      newId: () => crypto.randomUUID(),
      diskFull: () => false,
    })
  const files = (copy: string) => {
    const found = readdirSync(join(folder, 'replaced', copy), { recursive: true, withFileTypes: true })
    return found.flatMap((entry) => (entry.isFile() ? entry.name : [])).sort()
  }
  const said = { first: ['hello', 'deleted since'], second: ['hello', 'more'], third: ['hello', 'more'] }
  for (const [copy, texts] of Object.entries(said)) {
    const { store, secrets, notes, close } = open(copy)
    secrets.put({ id: 'key', value: 'secret' })
    notes('ada').put({ id: 'note', text: copy === 'first' ? 'old' : 'new' })
    for (const id of texts) store.line('chat:a').add({ id })
    close()
    const work = join(folder, 'replaced', copy, 'workspaces')
    mkdirSync(join(work, 'ada'), { recursive: true })
    writeFileSync(join(work, 'ada', 'film'), 'film'.repeat(1e6))
    writeFileSync(join(work, 'ada', 'plan'), copy === 'first' ? 'old' : 'new')
    if (copy === 'first') writeFileSync(join(work, 'ada', 'draft'), '')
  }

  await thinReplaced(folder)
  assert.deepEqual(
    [files('first'), existsSync(join(folder, 'replaced', 'second'))],
    [['draft', 'plan', 'workspace.db'], false],
  )
  assert.deepEqual(files('third'), ['film', 'plan', 'workspace.db'])
  const { store, secrets, notes, close } = open('first')
  t.after(close)
  assert.deepEqual(store.line('chat:a').newest(9), [{ id: 'deleted since' }])
  assert.deepEqual([notes('ada').all(), secrets.all()], [[{ id: 'note', text: 'old' }], []])
})

test('a disk that is nearly full loses nothing of what was replaced', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'replaced-'))
  const limit = (size: number | 'unlimited') =>
    execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${size}:unlimited`])
  t.after(() => {
    limit('unlimited')
    rmSync(folder, { recursive: true })
  })
  const open = (copy: string) => {
    const dataDir = join(folder, 'replaced', copy)
    mkdirSync(dataDir, { recursive: true })
    return openStore(join(dataDir, 'workspace.db'), { diskFull: () => false })
  }
  const text = 'hello'.repeat(10_000)
  for (const copy of ['first', 'second']) {
    const store = open(copy)
    store.line('chat:a').add({ id: copy, text } as { id: string })
    store.close()
    writeFileSync(join(folder, 'replaced', copy, 'film'), 'film')
  }
  // There is room for SQLite's log, and not for the file that it goes into at last.
  const { size } = statSync(join(folder, 'replaced/first/workspace.db'))
  limit(size - 1)
  await thinReplaced(folder)
  limit('unlimited')
  assert.deepEqual(readdirSync(join(folder, 'replaced/first')), ['workspace.db'])
  const { line, close } = open('first')
  t.after(close)
  assert.equal(line('chat:a').end(), 1)
})
