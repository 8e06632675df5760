import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { earlierEngineGone, noteEngine } from './earlier-engine.ts'

test('the engine of a killed app is waited for, and ended when it hangs; another process of its number isn’t', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  await earlierEngineGone(folder)
  for (const [seconds, how] of [
    ['0.3', null],
    ['60', 'SIGKILL'],
  ] as const) {
    const engine = spawn('sh', ['-c', `sleep ${seconds}; exit`, folder], { detached: true, stdio: 'ignore' })
    noteEngine(folder, engine.pid)
    await earlierEngineGone(folder)
    await new Promise(setImmediate)
    assert.deepEqual([engine.exitCode === null, engine.signalCode], [how !== null, how])
  }
  noteEngine(folder, process.pid)
  await earlierEngineGone(folder)
})
