import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CloudSendNotice } from './notice.ts'
import { emptyResult } from './outcome.ts'
import { createSendPages } from './send-pages.ts'
import { snapshotOf } from './snapshot.ts'

test('each move’s line stands on the pages that it concerns, until the person closes it', async () => {
  let shown: 'local' | 'cloud' | undefined
  let dismissed = ''
  const snapshot = () => ({
    ...snapshotOf({ place: 'ready' }, { record: null, running: null, checking: null }),
    dismissed,
    last: { at: 7, reason: 'move', result: emptyResult() },
  })
  const dismiss = (signature: string) => {
    dismissed = signature
    return snapshot()
  }
  const did: string[] = []
  const line = (name: string) => () => ({
    view: () => (did.includes(`${name} seen`) ? null : { phase: 'done' }),
    seen: () => void did.push(`${name} seen`),
    retry: async () => void did.push(`${name} retry`),
  })
  const sent: unknown[] = []
  const pages = createSendPages({
    shown: () => shown,
    page: () => ({ send: (...values) => void sent.push(values[0]) }),
    send: () => ({ snapshot, dismiss }),
    lines: { move: line('move'), teamMove: line('team'), botMove: line('bots') },
  })
  const told = (notice: CloudSendNotice) => [
    ...['move', 'teamMove', 'botMove'].filter((name) => name in notice),
    notice.last?.seen,
  ]

  assert.deepEqual(told(pages.notice()), ['move', false])
  pages.tell()
  assert.equal(sent.length, 0)
  shown = 'cloud'
  assert.deepEqual(told(pages.notice()), ['move', 'teamMove', false])
  shown = 'local'
  assert.deepEqual(told(await pages.retryMove()), ['move', 'botMove', false])
  assert.deepEqual(told(pages.dismiss('elsewhere')), ['move', 'botMove', false])
  assert.deepEqual(told(pages.dismiss('bot-move')), ['move', false])
  assert.equal(dismissed, 'elsewhere')
  // Its done line told how its last send ended, too.
  assert.deepEqual(told(pages.dismiss('one-home')), [true])
  assert.deepEqual(did, ['move retry', 'bots seen', 'move seen'])
  pages.tell()
  assert.deepEqual(sent, ['cloud-send:notice-changed'])
})
