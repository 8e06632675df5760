import assert from 'node:assert/strict'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createContext, runInContext } from 'node:vm'
import { createEmitter } from '../../emitter.ts'
import { mendStored } from './full-disk.ts'
import { createKeptStorage } from './kept-storage.ts'

const methods = {
  setItem(this: Record<string, string>, name: string, value: string) {
    this[name] = value
  },
  removeItem(this: Record<string, string>, name: string) {
    delete this[name]
  },
  clear(this: Record<string, string>) {
    for (const name of Object.keys(this)) delete this[name]
  },
}

test('a letter outlives a full disk, also where the engine has deleted all that pages store', async (t) => {
  const partition = mkdtempSync(join(tmpdir(), 'partition-'))
  t.after(() => rmSync(partition, { recursive: true }))
  const stored = join(partition, 'Local Storage/leveldb')
  mkdirSync(stored, { recursive: true })
  const open = (number: number) => {
    writeFileSync(join(stored, 'new'), `MANIFEST-00000${number}\n`)
    renameSync(join(stored, 'new'), join(stored, 'CURRENT'))
  }
  open(2)
  writeFileSync(join(stored, '3.log'), 'old letters')
  const storage = createKeptStorage(partition)

  const events = createEmitter<{ finished: undefined }>()
  const localStorage: Record<string, string> = Object.assign(Object.create(methods), { letter: 'Dear' })
  const context = createContext({ localStorage, location: { origin: 'a' }, crypto, setTimeout: setImmediate })
  const told: string[] = []
  let room = 100e6
  t.mock.timers.enable({ apis: ['setTimeout'] })
  mendStored({
    folder: partition,
    pages: () => [
      {
        async run(script) {
          // The engine begins another file after so much.
          if (script.includes('repeat')) writeFileSync(join(stored, '4.log'), '')
          return runInContext(script, context)
        },
        on: events.on as never,
        partition: () => undefined,
        reload: () => told.push(`loads with ${localStorage.letter}`),
      },
    ],
    storages: new Map([[undefined, storage]]),
    endEngine: () => told.push('ends'),
    free: async () => room,
    log() {},
  })
  const pass = async (free: number) => {
    room = free
    t.mock.timers.tick(10_000)
    for (let turn = 0; turn < 9; turn += 1) await new Promise(setImmediate)
  }

  for (const free of [100e6, 0, 100e6]) await pass(free)
  // The engine's own process for it ended, and another one took over.
  open(4)
  await pass(100e6)
  assert.deepEqual([told, { ...localStorage }], [[], { letter: 'Dear' }], 'the engine has lost nothing yet')

  // All in a moment, so that nobody saw it full.
  appendFileSync(join(stored, '3.log'), ' and more')
  rmSync(stored, { recursive: true })
  await pass(100e6)
  storage.restore()
  assert.equal(readFileSync(join(stored, '3.log'), 'utf8'), 'old letters and more')
  localStorage.letter = 'an earlier one'
  events.emit('finished', undefined)
  await new Promise(setImmediate)
  assert.deepEqual(told, ['ends', 'loads with Dear'])

  storage.keep()
  storage.restore()
  assert.ok(existsSync(stored) && !existsSync(join(stored, '../Kept')), 'nothing was lost this time')
})
