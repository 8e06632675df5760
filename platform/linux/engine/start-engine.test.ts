import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createEngine } from './start-engine.ts'

test('an engine that can’t run here says what it misses', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const program = join(folder, 'chromium')
  const says = [
    '[1:1:ERROR:content/host.cc:130] No sandbox! Install "sandbox". Or live dangerously.',
    '[1:ERROR:third_party/crashpad/util.cc:63] no folder',
  ]
  writeFileSync(program, `#!/bin/sh\necho '${says.join('\n')}' >&2\nexit 1`, { mode: 0o755 })
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const engine = createEngine({ folder, program, switches: new Map(), log() {} })
  engine.onDown(() => setImmediate(() => t.mock.timers.tick(5000)))
  const off = new Promise((told) => engine.onOff(told))
  const reason = 'The browser engine keeps ending (code 1). No sandbox! Install "sandbox".'
  await assert.rejects(
    engine.start(async () => []),
    { message: reason },
  )
  assert.equal(await off, reason)
})
