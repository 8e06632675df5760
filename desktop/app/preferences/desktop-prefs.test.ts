import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { calmFile } from '../../ground/calm-file.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createDesktopPrefs } from './desktop-prefs.ts'

let file: string
const prefs = () => createDesktopPrefs(jsonFile(file))
const stored = () => JSON.parse(readFileSync(file, 'utf8'))
const store = (value: unknown) => writeFileSync(file, JSON.stringify(value))

beforeEach(() => {
  file = join(mkdtempSync(join(tmpdir(), 'prefs-')), 'desktop-prefs.json')
})

test('a new installation reads as defaults and writes nothing until something changes', () => {
  const fresh = prefs()
  assert.deepEqual(
    [fresh.seen(), fresh.analytics(), fresh.language(), fresh.talkShortcut(), fresh.talkKey()],
    [[], null, null, true, 'ctrl-opt-space'],
  )
  assert.deepEqual([fresh.railHidden(), fresh.windowFrame(), fresh.autoUpdates()], [false, true, true])
  fresh.setRailHidden(false)
  fresh.setWindowFrame('off')
  fresh.setAutoUpdates(true)
  fresh.setActiveDay('not a day')
  fresh.markSeen('__proto__')
  assert.deepEqual(readdirSync(join(file, '..')), [])
})

test('every choice survives a restart, in a file of its owner alone', () => {
  const before = prefs()
  before.setLanguage('pt-BR')
  before.setTalkKey('opt-shift-space')
  before.setWindowFrame(false)
  before.setQuickAsksChat('__proto__', { botId: 'b', threadId: 't', extra: 1 })
  const ids = [before.analyticsId(), before.checkinId(), before.installId()]
  assert.equal(new Set(ids).size, 3)
  for (const id of ids) assert.match(id ?? '', /^[\w-]{32}$/)

  const after = prefs()
  assert.deepEqual([after.analyticsId(), after.checkinId(), after.installId()], ids)
  assert.deepEqual([after.language(), after.talkKey(), after.windowFrame()], ['pt-BR', 'opt-shift-space', false])
  assert.deepEqual(after.quickAsksChat('__proto__'), { botId: 'b', threadId: 't' })
  assert.equal(after.quickAsksChat('toString'), null)
  assert.equal(statSync(file).mode & 0o777, 0o600)
})

test('a malformed field reads as absent and leaves the others alone', () => {
  store({
    seen: ['wyndle-move-2026-11', 'gone-notice', '<b>', 'whats-new-2026-11'],
    analytics: 'off',
    language: '<script>',
    talkKey: 'toString',
    railHidden: 'yes',
    windowFrame: 'no',
    installId: 'short',
    quickAsks: { a: { botId: '../x', threadId: 't' }, b: { botId: 'b', threadId: 't' } },
    updatesConsent: { status: 'maybe' },
    autoUpdates: false,
  })
  const read = prefs()
  assert.deepEqual(read.seen(), ['whats-new-2026-11', 'wyndle-move-2026-11'])
  assert.deepEqual([read.analytics(), read.language(), read.talkKey()], [null, null, 'ctrl-opt-space'])
  assert.deepEqual([read.railHidden(), read.windowFrame(), read.autoUpdates()], [false, true, false])
  assert.deepEqual([read.quickAsksChat('a'), read.updatesConsent()], [null, null])
  assert.equal(read.quickAsksChat('b')?.botId, 'b')
  for (const whole of ['nonsense', [], null]) {
    store(whole)
    assert.equal(prefs().autoUpdates(), true)
  }
})

test('turning analytics off forgets its id and nothing else', () => {
  const first = prefs()
  const [id, checkin] = [first.analyticsId(), first.checkinId()]
  first.setAnalytics('yes')
  assert.deepEqual([first.analyticsId(), first.checkinId()], [null, checkin])
  store({ ...stored(), analyticsId: id })
  const second = prefs()
  assert.equal(second.analyticsId(), null)
  second.setAnalytics(true)
  assert.notEqual(second.analyticsId(), id)
  second.setLanguage('de')
  second.setActiveDay('2026-12-01')
  second.forgetCheckin()
  assert.deepEqual(Object.keys(stored()).sort(), ['analytics', 'analyticsId', 'language', 'seen'])
})

test('announcements keep the newest marks, one sponsor day and one reading time', () => {
  const seen = prefs()
  for (let card = 0; card < 45; card += 1) seen.markSeen(`announcement:card-${card}`)
  for (const id of [
    'teams-2026-11b',
    'announcement-sponsor:2026-12-01',
    'announcement-sponsor:2026-11-01',
    'announcements-read-1763467200000',
    'announcements-read-1763300000000',
    'announcement:Bad Id',
    'announcement:../../x',
    'announcements-read-12345678901234567',
  ])
    seen.markSeen(id)
  const cards = Array.from({ length: 40 }, (_, card) => `announcement:card-${card + 5}`)
  assert.deepEqual(prefs().seen(), [
    'teams-2026-11b',
    ...cards,
    'announcement-sponsor:2026-12-01',
    'announcements-read-1763467200000',
  ])
})

test('a failed write keeps the file whole, leaves nothing behind and holds for the launch', () => {
  prefs().setAnalytics(false)
  writeFileSync(file, `\uFEFF${readFileSync(file, 'utf8')}`)
  const failing = jsonFile(file, {
    readText: (path) => readFileSync(path, 'utf8'),
    writeText(path) {
      writeFileSync(path, '')
      throw new Error('disk full')
    },
    rename: assert.fail,
    remove: () => {
      throw new Error('not removed either')
    },
  })
  assert.throws(() => failing.write({}), /disk full/)
  const held = createDesktopPrefs(failing)
  held.setLanguage('de')
  assert.deepEqual([held.language(), held.analytics()], ['de', false])
  assert.deepEqual([prefs().language(), prefs().analytics()], [null, false])
})

test('what is chosen while the disk is full is kept once it has room', async () => {
  const clock = createMadeUpClock()
  const real = jsonFile(file)
  let isFull = true
  const write = (value: unknown) => {
    if (isFull) throw new Error('disk full')
    real.write(value)
  }
  createDesktopPrefs(calmFile({ ...real, write }, clock)).setLanguage('pl')
  await clock.pass(30_000)
  isFull = false
  await clock.pass(10_000)
  assert.equal(prefs().language(), 'pl')
})

test('a page that closes notices without end has few of them written, and the last one is kept', async () => {
  const clock = createMadeUpClock()
  const real = jsonFile(file)
  let writes = 0
  const write = (value: unknown) => {
    writes += 1
    real.write(value)
  }
  const seen = createDesktopPrefs(calmFile({ ...real, write }, clock))
  for (let card = 100; card < 400; card += 1) seen.markSeen(`announcement:card-${card}`)
  await clock.pass(1000)
  assert.deepEqual([writes, prefs().seen().at(-1)], [10, 'announcement:card-399'])
})
