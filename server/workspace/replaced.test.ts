import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { thinReplaced } from './replaced.ts'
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
