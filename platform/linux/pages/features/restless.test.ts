import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Session } from '../../engine/session.ts'
import { restless } from './restless.ts'

test('a page that leaves without end is ended, and one that moves on now and then or shows a text as it grows is not', (t) => {
  let time = 0
  t.mock.method(performance, 'now', () => time)
  const sent = new Set<string>()
  let leaves = (_: { reason: string; url: string }) => {}
  const session = {
    on(_: string, run: typeof leaves) {
      leaves = run
    },
    send: (method: string) => void sent.add(method),
  }
  restless().prepare?.(session as unknown as Session, 'page')

  const times = (count: number, apart: number, url = 'http://127.0.0.1/') => {
    for (let turn = 0; turn < count; turn += 1) {
      time += apart
      leaves({ reason: 'scriptInitiated', url })
    }
  }
  times(200, 200)
  times(1000, 16, 'about:srcdoc')
  assert.equal(sent.size, 0)
  times(100, 1)
  assert.ok(sent.has('Page.crash'))
})
