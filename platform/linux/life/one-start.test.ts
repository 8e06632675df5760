import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs, { mkdtempSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { createOneStart } from './one-start.ts'

const module = new URL('one-start.ts', import.meta.url).href
const script = `
  import { createOneStart } from ${JSON.stringify(module)}
  const [folder, name] = process.argv.slice(1)
  const start = createOneStart({ folder, log: console.log })
  const took = start.take(['app', name])
  console.log(took ? 'holds' : 'refused')
  if (took) {
    start.onOther((line) => console.log('heard ' + line.join(' ')), () => {})
    process.stdin.resume()
  }`

test('one process holds the start, hears the refused ones, and loses it with its end', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const start = (name: string) => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script, folder, name], {
      stdio: ['pipe', 'pipe', 'inherit'],
    })
    t.after(() => child.kill('SIGKILL'))
    const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
    return { child, said: async () => (await lines.next()).value }
  }

  const first = start('first')
  assert.equal(await first.said(), 'holds')
  for (const name of ['marlzelk://thread/1', '--kiv-hidden']) {
    assert.equal(await start(name).said(), 'refused')
    assert.equal(await first.said(), `heard app ${name}`)
  }

  first.child.kill('SIGSTOP')
  assert.equal(await start('to a stopped one').said(), 'refused')
  assert.equal(await first.said(), 'heard app to a stopped one')
  first.child.kill('SIGSTOP')
  fs.writeFileSync(join(folder, 'starts', 'unheard.json'), '["app", "unheard"]')
  first.child.kill('SIGKILL')
  await once(first.child, 'exit')

  const next = start('next')
  assert.equal(await next.said(), 'holds')
  await start('after').said()
  assert.equal(await next.said(), 'heard app after', 'what was left for the dead holder is not repeated')
})

test('the holder hears refused starts also with no file watch left, and on a full disk', async (t) => {
  t.mock.method(fs, 'watch', () => {
    throw new Error('EMFILE')
  })
  const write = fs.writeFileSync
  t.mock.method(fs, 'writeFileSync', (path: string) => {
    write(path, '')
    throw new Error('disk quota exceeded')
  })
  syncBuiltinESMExports()
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const holder = createOneStart({ folder, log: assert.fail })
  t.after(() => holder.giveBack())
  assert.ok(holder.take(['app']))
  const heard = new Promise((done) => holder.onOther(done, assert.fail))
  assert.ok(!createOneStart({ folder, log: assert.fail }).take(['app', 'link']))
  const alive = setInterval(() => {}, 1000)
  assert.deepEqual(await heard, [], 'somebody wants the app')
  clearInterval(alive)
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('a start that comes while this computer is short of files is heard once it has some', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const holder = createOneStart({ folder, log: assert.fail })
  t.after(() => holder.giveBack())
  assert.ok(holder.take(['app']))
  const heard = new Promise((done) => holder.onOther(done, assert.fail))
  const read = fs.readdirSync
  let isShort = true
  t.mock.method(fs, 'readdirSync', (path: string) => {
    if (isShort) throw new Error('EMFILE')
    return read(path)
  })
  syncBuiltinESMExports()
  fs.writeFileSync(join(folder, 'starts', 'link.json'), '["app", "link"]')
  await sleep(200)
  isShort = false
  const alive = setInterval(() => {}, 1000)
  assert.deepEqual(await heard, ['app', 'link'])
  clearInterval(alive)
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('a lock that something else has written to keeps nobody out, and still lets in only one', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const damage = () => fs.writeFileSync(join(folder, 'running'), 'anything '.repeat(1000))
  damage()
  const [holder, other] = [createOneStart({ folder, log: assert.fail }), createOneStart({ folder, log: assert.fail })]
  t.after(() => holder.giveBack())
  assert.ok(holder.take(['app']))
  damage()
  assert.ok(!other.take(['app']))
})

test('a start made as the holder ends is found by one of the two', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const [holder, late] = [createOneStart({ folder, log: assert.fail }), createOneStart({ folder, log: assert.fail })]
  assert.ok(holder.take(['app']))
  assert.ok(!late.take(['app', 'before']))
  holder.giveBack()
  assert.deepEqual(holder.unheard(), [['app', 'before']])

  assert.ok(holder.take(['app']))
  const rename = fs.renameSync
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    holder.giveBack()
    assert.deepEqual(holder.unheard(), [])
    rename(from, to)
  })
  syncBuiltinESMExports()
  assert.ok(late.take(['app', 'after']))
  assert.deepEqual(late.unheard(), [])
  late.giveBack()
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('a start waits for the app of a session that is over, though its own screen has the same name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const startOn = (screen: string) => createOneStart({ folder, screen, log: assert.fail })
  const [old, next] = [startOn(':0'), startOn(':0.0')]
  assert.ok(old.take() && !next.take() && !next.isElsewhere())
  old.screenGone()
  assert.ok(next.isElsewhere())
  setTimeout(old.giveBack, 100)
  const byHand = startOn(':0')
  const both = await Promise.all([next.takeOver({ ask: false }), byHand.takeOver({ ask: true })])
  assert.deepEqual(both.sort(), [false, true], 'one of two that wait for it; the other doesn’t go on waiting')
  for (const start of [next, byHand]) start.giveBack()
})

test('the app comes to the computer where it is opened from another one with the same home folder', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const statfs = fs.statfsSync
  t.mock.method(fs, 'statfsSync', (path: string) => ({ ...statfs(path), type: 0x6969 }))
  t.mock.method(fs, 'watch', () => assert.fail('hears nothing of other computers'))
  syncBuiltinESMExports()
  const startOn = (boot: string) => createOneStart({ folder, screen: ':0', boot, log: assert.fail })
  const [downstairs, upstairs] = [startOn('one'), startOn('two')]
  assert.ok(downstairs.take() && !upstairs.take() && upstairs.isElsewhere())
  let now = 0
  const clock = t.mock.method(performance, 'now', () => (now += 30_000))
  assert.ok(!(await upstairs.takeOver({ ask: true })), 'it sleeps')
  clock.mock.restore()
  downstairs.onOther(() => assert.fail(), downstairs.giveBack)
  assert.ok(!upstairs.take(), 'awake, it goes on')
  assert.ok(await upstairs.takeOver({ ask: true }))
  upstairs.giveBack()
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('a start on a disk that can only be read fails with the code that says so', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const startAfter = (boot: string) => createOneStart({ folder, boot, log: assert.fail })
  const before = startAfter('one')
  assert.ok(before.take())
  before.giveBack()
  const refuse = (more: object) => () => {
    throw Object.assign(new Error('read-only'), more)
  }
  for (const method of ['writeFileSync', 'unlinkSync'] as const) t.mock.method(fs, method, refuse({ code: 'EROFS' }))
  t.mock.method(fs, 'rmSync', refuse({ code: '' }))
  syncBuiltinESMExports()
  assert.throws(startAfter('two').take, { code: 'EROFS' })
  t.mock.restoreAll()
  syncBuiltinESMExports()
})

test('on a network disk without locks the app starts, and once', (t) => {
  const [folder, session] = [mkdtempSync(join(tmpdir(), 'one-start-')), mkdtempSync(join(tmpdir(), 'session-'))]
  const { XDG_RUNTIME_DIR = '' } = process.env
  process.env.XDG_RUNTIME_DIR = session
  const { statfsSync } = fs
  t.mock.method(fs, 'statfsSync', (path: string) => ({ ...statfsSync(path), type: 0x6969 }))
  const { exec } = DatabaseSync.prototype
  let hasLocks = false
  t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    if (!hasLocks && this.location()?.startsWith(folder))
      throw Object.assign(new Error('database is locked'), { errcode: 5 })
    exec.call(this, sql)
  })
  syncBuiltinESMExports()
  const [holder, other] = [createOneStart({ folder, log: assert.fail }), createOneStart({ folder, log: assert.fail })]
  assert.deepEqual([holder.take(['app']), other.take(['app'])], [true, false])
  holder.giveBack()

  for (const before of [true, false]) {
    hasLocks = before
    assert.ok(holder.take(['app']))
    hasLocks = !before
    assert.ok(!other.take(['app']), `the disk ${before ? 'lost its locks' : 'has its locks again'}`)
    holder.giveBack()
  }
  t.mock.restoreAll()
  syncBuiltinESMExports()
  process.env.XDG_RUNTIME_DIR = XDG_RUNTIME_DIR
})

test('no other user can hold the start', () => {
  const folder = mkdtempSync(join(tmpdir(), 'one-start-'))
  const holder = createOneStart({ folder, log: assert.fail })
  assert.ok(holder.take(['app']))
  assert.equal(fs.statSync(join(folder, 'running')).mode & 0o077, 0)
  holder.giveBack()
})
