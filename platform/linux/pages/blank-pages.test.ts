import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import { createBlankPages } from './blank-pages.ts'

test('a spare page soon lets the engine rest, and one that was taken goes on', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  const turn = () => new Promise(setImmediate)
  const stopped: string[] = []
  const asked: string[] = []
  const engine = {
    version: () => '',
    start: async () => {},
    openPage: async (flags: string[]) => asked.push(flags.at(-1)?.replace('--app=', '') ?? ''),
    onUp() {},
    onDown() {},
  } as unknown as Engine
  const blanks = createBlankPages({ engine, flags: async () => [], log() {} })

  blanks.keepSpare(undefined, 2)
  await turn()
  for (const url of asked) {
    const send = async (method: string) => method === 'Page.stopLoading' && stopped.push(url)
    const session = { ended: () => false, onEnd() {}, send } as unknown as Session
    blanks.meet({ targetId: url, url } as Protocol.Target.TargetInfo, session)
  }
  const taken = await blanks.take(undefined)
  mock.timers.tick(10_000)
  assert.deepEqual(
    stopped,
    asked.filter((url) => url !== taken.target),
  )
  assert.equal(stopped.length, 1)
})

test('an engine whose pages all end is ended too, and whoever waits hears that it stays off', async () => {
  const turn = () => new Promise(setImmediate)
  const sent: string[] = []
  const off = new Error('off')
  let url = ''
  let down = () => {}
  let start = async () => {}
  const engine = {
    version: () => '',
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
  const session = { ended: () => true, onEnd() {} } as unknown as Session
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

test('pages have few names in turn, and no two at a time the same one: the engine keeps a note for each for good', async () => {
  const engine = {
    version: () => '',
    start: async () => {},
    openPage: async (flags: string[]) => {
      url = flags.at(-1)?.replace('--app=', '') ?? ''
    },
    onUp() {},
    onDown() {},
  } as unknown as Engine
  const blanks = createBlankPages({ engine, flags: async () => [], log() {} })
  const all = new Set<string>()
  const there = new Set<string>()
  let url = ''

  for (let count = 0; count < 2_000; count += 1) {
    const page = blanks.take(undefined)
    await new Promise(setImmediate)
    assert.ok(!there.has(url))
    all.add(url)
    there.add(url)
    const ends: (() => void)[] = []
    const session = { ended: () => false, onEnd: (run: () => void) => ends.push(run) } as unknown as Session
    assert.ok(blanks.meet({ targetId: url, url } as Protocol.Target.TargetInfo, session))
    await page
    // Every hundredth stays open.
    if (count % 100 === 0) continue
    there.delete(url)
    for (const end of ends) end()
  }
  assert.ok(all.size < 100, `${all.size} names`)
})
