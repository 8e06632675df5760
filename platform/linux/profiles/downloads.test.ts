import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEmitter } from '../../emitter.ts'
import type { Download } from '../../profiles.ts'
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

  assert.equal(fileName(`x${'.'.repeat(1_000_000)}x`).length, 200)
  const long = fileName(`${'あ'.repeat(150)}.txt`)
  assert.match(long, /^あ+\.txt$/)
  assert.ok(Buffer.byteLength(long) <= 200)
})

/** A page's downloads, as the engine tells of them. */
function begin(more: Partial<Parameters<typeof createDownloads>[0]> = {}) {
  const [engine, frame] = [createEmitter<Record<string, object>>(), createEmitter<Record<string, object>>()]
  const behaviours: string[] = []
  const cancelled: string[] = []
  const sessionOf = ({ on }: typeof engine) => {
    const send = (method: string, { behavior = '', guid = '' } = {}) => {
      if (method === 'Page.setDownloadBehavior') behaviours.push(behavior)
      if (method === 'Browser.cancelDownload') cancelled.push(guid)
      return Promise.resolve({ targetInfo: {} })
    }
    return { on, onEnd: (run: () => void) => on('end', run), send } as unknown as Session
  }
  const downloads = createDownloads({
    folder: join(mkdtempSync(join(tmpdir(), 'downloads-')), 'Unfinished'),
    extension: async () => {},
    sourceOf: () => ({ urls: [], type: '' }),
    pickSavePath: async () => undefined,
    log() {},
    ...more,
  })
  downloads.prepare({} as EnginePage, sessionOf(engine), 'page')
  downloads.prepare({} as EnginePage, sessionOf(frame), 'frame')
  return { engine, frame, behaviours, cancelled, downloads }
}

test('a page that saves file after file by itself is stopped until the person does something there', () => {
  const { engine, frame, behaviours } = begin()
  const save = (files: number, where = engine) => {
    for (let file = 0; file < files; file += 1)
      where.emit('Page.downloadWillBegin', { guid: `${file}`, suggestedFilename: 'x' })
  }
  const context = { id: 1, name: 'features', auxData: { frameId: 'main' } }
  for (const each of [engine, frame]) each.emit('Runtime.executionContextCreated', { context })
  const act = (where = engine) =>
    where.emit('Runtime.bindingCalled', { name: 'acts', payload: '0', executionContextId: 1 })

  for (let turn = 0; turn < 5; turn += 1) {
    save(10)
    act()
  }
  assert.deepEqual(behaviours, ['allowAndName'])
  save(30)
  assert.deepEqual(behaviours, ['allowAndName', 'deny'])
  // As in the viewer of a document, or in a bot's app.
  act(frame)
  assert.deepEqual(behaviours, ['allowAndName', 'deny', 'allowAndName'])
  save(30, frame)
  assert.deepEqual(behaviours, ['allowAndName', 'deny', 'allowAndName', 'deny'])
})

test('a large download ends before the disk is full, also where the extension can’t run', async () => {
  let room = 10e9
  const extension = () => Promise.reject(new Error('blocked'))
  const { engine, cancelled, downloads } = begin({ free: async () => room, extension })
  const large = new Promise<Download>((done) => {
    downloads.on((download) => {
      download.saveTo('/nowhere/large')
      done(download)
    })
  })
  engine.emit('Page.downloadWillBegin', { guid: '1', suggestedFilename: 'x' })
  const grow = () =>
    engine.emit('Page.downloadProgress', { guid: '1', state: 'inProgress', receivedBytes: 1e9, totalBytes: 0 })
  grow()
  await new Promise((next) => setImmediate(next))
  room = 1e8
  grow()
  assert.equal((await (await large).ended).state, 'no-room')
  await new Promise((next) => setImmediate(next))
  assert.deepEqual(cancelled, ['1'])
})

test('what the person is saving still comes when they go on to another page, and half a file from a killed app goes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  const [half, begun] = ['.1.half-download', '.2.half-download'].map((name) => join(folder, name)) as [string, string]
  const { engine, downloads } = begin({ folder, extension: async () => ({ state: 'complete' }) })
  const saved = new Promise((done) => {
    downloads.on((download) => {
      download.saveTo(join(folder, 'film'))
      download.ended.then(done)
    })
  })
  engine.emit('Page.downloadWillBegin', { guid: '1', suggestedFilename: 'film' })
  for (const path of [join(folder, '1'), half, begun]) writeFileSync(path, '')
  utimesSync(half, 0, 0)
  engine.emit('end', {})
  assert.deepEqual(await saved, { state: 'completed', path: join(folder, 'film') })
  while (existsSync(half)) await new Promise(setImmediate)
  assert.ok(existsSync(begun))
})

test('a download ends where the person couldn’t be asked for its place', async () => {
  const { engine, downloads } = begin({ pickSavePath: () => Promise.reject(new Error('no page could be opened')) })
  const ended = new Promise<Download['ended']>((done) => {
    downloads.on((download) => {
      download.proposeTo('film')
      done(download.ended)
    })
  })
  engine.emit('Page.downloadWillBegin', { guid: '1', suggestedFilename: 'film' })
  assert.equal((await ended).state, 'interrupted')
})

test('what a frame saves that is gone by then ends, since nobody counts it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  const [told, stray] = [randomUUID(), randomUUID()]
  const ended = new Promise<string>((done) => {
    const { engine, downloads } = begin({ folder, extension: async (script) => done(script) })
    downloads.on((download) => download.saveTo(join(folder, 'saved')))
    engine.emit('Page.downloadWillBegin', { guid: told, suggestedFilename: 'x' })
  })
  for (const guid of [told, stray]) writeFileSync(join(folder, `${guid}.crdownload`), '')
  const alive = setInterval(() => {}, 1000)
  assert.ok((await ended).includes(stray))
  clearInterval(alive)
})
