import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { CloudSend } from './cloud-send.ts'
import type { CloudSendNotice } from './notice.ts'
import { emptyResult } from './outcome.ts'
import { createSendPages } from './send-pages.ts'
import { snapshotOf } from './snapshot.ts'

test('each move’s line stands on the pages that it concerns, until the person closes it', async () => {
  const { shell, openPage, inside } = createMemoryShell()
  const asking = inside(await openPage('https://cloud.test/'))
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
  const told: unknown[][] = []
  const pages = createSendPages({
    hub: shell.hub,
    guard: (_, run) => run,
    shown: () => shown,
    page: () => ({ send: (...values) => void told.push(values) }),
    send: async () => ({ snapshot, dismiss }) as unknown as CloudSend,
    lines: { move: line('move'), teamMove: line('team'), botMove: line('bots') },
  })
  const ask = async (verb: string, given?: unknown) => {
    const notice = (await asking.call(`cloud-send:${verb}`, given)) as CloudSendNotice
    return [...['move', 'teamMove', 'botMove'].filter((name) => name in notice), notice.last?.seen]
  }

  assert.deepEqual(await ask('notice'), ['move', false])
  await pages.publish()
  assert.equal(told.length, 0)
  shown = 'cloud'
  assert.deepEqual(await ask('notice'), ['move', 'teamMove', false])
  shown = 'local'
  assert.deepEqual(await ask('move-retry'), ['move', 'botMove', false])
  assert.deepEqual(await ask('dismiss', 'elsewhere'), ['move', 'botMove', false])
  assert.deepEqual(await ask('dismiss', 'bot-move'), ['move', false])
  assert.equal(dismissed, 'elsewhere')
  // Its done line told how its last send ended, too.
  assert.deepEqual(await ask('dismiss', ['one-home']), [true])
  assert.deepEqual(did, ['move retry', 'bots seen', 'move seen'])
  await pages.publish()
  assert.deepEqual(
    told.map(([channel]) => channel),
    ['cloud-send:notice-changed'],
  )
})
