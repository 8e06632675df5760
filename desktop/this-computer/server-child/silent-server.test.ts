import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import type { ServerIdentityOutcome } from './boot-probe.ts'
import { createSilentServer } from './silent-server.ts'

const silence = { outcome: 'timeout', waitedMs: 10_000 } as const
const minutes = (count: number): ServerIdentityOutcome[] => Array(count * 6).fill(silence)

test('only a server that answers nobody for two minutes, and doesn’t work on its disk, is ended', async () => {
  for (const [what, answers, busyUntil, ends] of [
    ['stands still', minutes(2), 0, true],
    ['woke with the computer', [...minutes(1), { outcome: 'ready', latencyMs: 9 }], 0, false],
    ['reads a large database', [...minutes(20), { outcome: 'ready', latencyMs: 9 }], 19 * 6, false],
    ['hangs after much work', minutes(5), 3 * 6, true],
    ['was ended meanwhile', [...minutes(1), { outcome: 'exited' }], 0, false],
  ] as const) {
    let asked = 0
    const ended: Child[] = []
    const server = { pid: 1, usesDisk: () => asked <= busyUntil } as Child
    const look = createSilentServer({
      server: () => server,
      port: () => 1,
      end: async (child) => ended.push(child),
      log() {},
      probe: async () => answers[asked++] ?? assert.fail(`${what}: asked too often`),
    })
    await Promise.all([look(), look()])
    assert.deepEqual([asked, ended], [answers.length, ends ? [server] : []], what)
  }
})
