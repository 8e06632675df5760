import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { earlierEngineGone, noteEngine } from './earlier-engine.ts'

test('the engine of a killed app is waited for, and ended when it hangs; another process of its number isn’t', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  await earlierEngineGone(folder)
  const lock = (pid: number | undefined) => symlinkSync(`some-host-${pid}`, join(folder, 'SingletonLock'))
  for (const [seconds, how, note] of [
    ['0.3', null, (pid: number | undefined) => noteEngine(folder, pid)],
    ['60', 'SIGKILL', (pid: number | undefined) => noteEngine(folder, pid)],
    // Nobody noted this one, but it has the folder.
    ['0.3', null, lock],
  ] as const) {
    const engine = spawn('sh', ['-c', `sleep ${seconds}; exit`, folder], { detached: true, stdio: 'ignore' })
    note(engine.pid)
    await earlierEngineGone(folder)
    await new Promise(setImmediate)
    assert.deepEqual([engine.exitCode === null, engine.signalCode], [how !== null, how])
  }
  noteEngine(folder, process.pid)
  await earlierEngineGone(folder)
})
