import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { earlierEngineGone, noteEngine } from './earlier-engine.ts'

test('the engine of a killed app is waited for, and ended when it hangs or was only being started', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  await earlierEngineGone(folder)
  const locked = join(folder, 'SingletonLock')
  const note = (pid: number | undefined) => noteEngine(folder, pid)
  const lock = (pid: number | undefined) => symlinkSync(`some-host-${pid}`, locked)
  // It starts no other process: for a moment, that would look like a second engine.
  const start = (seconds: number, ...flags: string[]) =>
    spawn(process.execPath, ['-e', `setTimeout(() => {}, ${seconds * 1000})`, 'engine', ...flags], {
      detached: true,
      stdio: 'ignore',
    })
  for (const [seconds, how, known] of [
    [0.3, null, note],
    [60, 'SIGKILL', note],
    // Nobody noted this one, but it has the folder.
    [0.3, null, lock],
    [60, 'SIGKILL', () => {}],
  ] as const) {
    const engine = start(seconds, `--user-data-dir=${folder}`, '--no-first-run')
    const ended = once(engine, 'exit')
    known(engine.pid)
    let time = 0
    const hurried = how && t.mock.method(performance, 'now', () => (time += 1_000))
    await earlierEngineGone(folder)
    hurried?.mock.restore()
    assert.deepEqual(await ended, [how === null ? 0 : null, how])
  }

  // Another program, which has its number by now.
  const other = start(60, `--user-data-dir=${folder}-2`)
  t.after(() => other.kill())
  note(other.pid)
  lock(other.pid)
  await earlierEngineGone(folder)
  assert.deepEqual([other.exitCode, other.signalCode, existsSync(locked)], [null, null, false])
})

test('no program in a sandbox holds up the start', {
  skip: process.getuid?.() !== 0 && 'only root can make one by itself',
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  // Its copies have the same command, of nearly two megabytes each.
  const script = 'exec 3<&0; for n in $(seq 300); do (read _) <&3 & done; echo there; read _'
  const long = Array<string>(15).fill('x'.repeat(125_000))
  const inside = ['--mount', 'sh', '-c', script, 'sh', `--user-data-dir=${folder}`, ...long]
  const theirs = spawn('unshare', inside, { stdio: ['pipe', 'pipe', 'ignore'] })
  t.after(() => theirs.stdin.end())
  await once(theirs.stdout, 'data')
  const before = process.cpuUsage()
  await earlierEngineGone(folder)
  const { user, system } = process.cpuUsage(before)
  assert.ok(user + system < 300_000, `${(user + system) / 1000} ms of work`)
  assert.equal(theirs.signalCode, null)
})
