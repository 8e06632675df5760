import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import { createBlankPages } from './blank-pages.ts'

test('an engine whose pages all end is ended too, and whoever waits hears that it stays off', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const turn = () => new Promise(setImmediate)
  const sent: string[] = []
  const off = new Error('off')
  let url = ''
  let down = () => {}
  let start = async () => {}
  const engine = {
    start: () => start(),
    openPage: async (flags: string[]) => {
      url = flags.at(-1)?.replace('--app=', '') ?? ''
    },
    root: async () => ({ send: (method: string) => sent.push(method) }),
    onDown(run: () => void) {
      down = run
    },
  } as unknown as Engine
  const gone = Promise.reject(off)
  gone.catch(() => {})
  const session = { on() {}, onEnd: (run: () => void) => run(), send: () => gone } as unknown as Session
  const blanks = createBlankPages({ engine, flags: async () => [], log() {} })

  const page = blanks.take(undefined)
  await turn()
  for (const targetId of ['first', 'second', 'third']) {
    assert.deepEqual(sent, [])
    assert.ok(blanks.meet({ targetId, url } as Protocol.Target.TargetInfo, session))
    await turn()
    t.mock.timers.tick(100)
    await turn()
  }
  assert.deepEqual(sent, ['Browser.close'])
  start = () => Promise.reject(off)
  down()
  await assert.rejects(page, off)
})
