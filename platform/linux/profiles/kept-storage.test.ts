import assert from 'node:assert/strict'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createKeptStorage } from './kept-storage.ts'

test('letters are back at the next start where the engine deleted them on a full disk, but nothing that was cleared', async (t) => {
  const partition = mkdtempSync(join(tmpdir(), 'partition-'))
  t.after(() => rmSync(partition, { recursive: true }))
  const [stored, kept] = ['leveldb', 'Kept'].map((name) => join(partition, 'Local Storage', name)) as [string, string]
  const write = (name: string, text = '') => writeFileSync(join(stored, name), text)
  let room = 2e9
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const storage = createKeptStorage({ folder: partition, free: async () => room, log: assert.fail })
  const pass = async () => {
    t.mock.timers.tick(10_000)
    for (let turn = 0; turn < 3; turn += 1) await new Promise(setImmediate)
  }

  storage.begin(partition)
  mkdirSync(stored, { recursive: true })
  for (const name of ['CURRENT', 'LOCK', '3.log']) write(name)
  await pass()
  assert.ok(!existsSync(kept), 'there is room')
  room = 1e6
  await pass()
  // For months, the engine begins new files and removes old ones.
  rmSync(join(stored, '3.log'))
  write('4.log', 'Dear')
  await pass()
  assert.deepEqual(readdirSync(kept), ['4.log', 'CURRENT'])

  appendFileSync(join(stored, '4.log'), ' Ann')
  rmSync(stored, { recursive: true })
  await pass()
  storage.begin(partition)
  assert.equal(readFileSync(join(stored, '4.log'), 'utf8'), 'Dear Ann')
  assert.ok(!existsSync(kept))

  await pass()
  write('5.log', 'newer')
  storage.begin(partition)
  assert.deepEqual(readdirSync(stored), ['4.log', '5.log', 'CURRENT'], 'nothing was lost this time')

  await pass()
  storage.forget(partition)
  await pass()
  rmSync(stored, { recursive: true })
  storage.begin(partition)
  assert.ok(!existsSync(stored))
})
