import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import { createBlankPages } from './blank-pages.ts'

test('an engine whose pages all end is ended too, and whoever waits hears that it stays off', async () => {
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
    onUp() {},
    root: async () => ({ send: (method: string) => sent.push(method) }),
    onDown(run: () => void) {
      down = run
    },
  } as unknown as Engine
  const session = { ended: () => true } as Session
  const blanks = createBlankPages({ engine, flags: async () => [], log() {} })

  for (const targetId of ['first', 'second', 'third']) {
    assert.deepEqual(sent, [])
    const page = blanks.take(undefined)
    await turn()
    assert.ok(blanks.meet({ targetId, url } as Protocol.Target.TargetInfo, session))
    assert.equal((await page).target, targetId)
    blanks.came(false)
  }
  await turn()
  assert.deepEqual(sent, ['Browser.close'])
  const page = blanks.take(undefined)
  start = () => Promise.reject(off)
  down()
  await assert.rejects(page, off)
})
