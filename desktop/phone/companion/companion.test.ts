import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { createStartCompanion } from './companion.ts'
import { readSettings } from './settings.ts'

test('one that stood still when the app was killed makes way', async () => {
  const left = spawn('sleep', ['60'], { argv0: 'marlzelk-companion' })
  const ended = once(left, 'exit')
  let looks = 0
  const start = createStartCompanion({
    shell: {
      startChild: () => assert.fail(),
      keepPort() {
        looks += 1
        return undefined
      },
    },
    entry: fileURLToPath(import.meta.url),
    left: { read: () => ({ pid: left.pid }), write: assert.fail },
    env: {},
    version: '',
    token: '',
    log: assert.fail,
  })
  const given = { serverPort: 8799, settings: readSettings({}), greetings: () => [], receive() {} }
  const { signal } = new AbortController()
  await assert.rejects(start({ ...given, signal }), /^Error: port 8811 is already serving another companion/)
  assert.deepEqual([(await ended)[1], looks], ['SIGTERM', 2])
})
