import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEmitter } from '../../emitter.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { createDownloads, fileName } from './downloads.ts'

test('what a server proposes becomes a name that every disk takes', () => {
  const cases = [
    ['../../notes.txt', 'notes.txt'],
    ['C:\\tasks\\notes.txt', 'notes.txt'],
    ['  ..', 'download'],
    ['a\u202etxt.exe', 'a_txt.exe'],
  ] as const
  for (const [proposed, name] of cases) assert.equal(fileName(proposed), name)

  const long = fileName(`${'あ'.repeat(150)}.txt`)
  assert.match(long, /^あ+\.txt$/)
  assert.ok(Buffer.byteLength(long) <= 200)
})

test('a page that saves file after file by itself is stopped until the person does something there', () => {
  const engine = createEmitter<Record<string, object>>()
  const behaviours: string[] = []
  const session = {
    on: engine.on,
    onEnd() {},
    send: (method: string, { behavior = '' }) => method === 'Page.setDownloadBehavior' && behaviours.push(behavior),
  } as unknown as Session
  const downloads = createDownloads({
    folder: join(mkdtempSync(join(tmpdir(), 'downloads-')), 'Unfinished'),
    extension: async () => {},
    sourceOf: () => ({ urls: [], type: '' }),
    pickSavePath: async () => undefined,
    log() {},
  })
  downloads.prepare({} as EnginePage, session)
  const save = (files: number) => {
    for (let file = 0; file < files; file += 1)
      engine.emit('Page.downloadWillBegin', { guid: `${file}`, suggestedFilename: 'x' })
  }
  const context = { id: 1, name: 'features', auxData: { frameId: 'main' } }
  engine.emit('Runtime.executionContextCreated', { context })
  const act = () => engine.emit('Runtime.bindingCalled', { name: 'acts', payload: '0', executionContextId: 1 })

  for (let turn = 0; turn < 5; turn += 1) {
    save(10)
    act()
  }
  assert.deepEqual(behaviours, ['allowAndName'])
  save(30)
  assert.deepEqual(behaviours, ['allowAndName', 'deny'])
  act()
  assert.deepEqual(behaviours, ['allowAndName', 'deny', 'allowAndName'])
})
