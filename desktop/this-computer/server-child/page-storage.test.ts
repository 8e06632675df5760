import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createPageStorage } from './page-storage.ts'

test('what pages keep comes along to another port, but never from one at which a saved server is reached', async () => {
  const [first, second, tunnel] = ['http://127.0.0.1:8799', 'http://127.0.0.1:18799', 'http://127.0.0.1:28799']
  const clock = createMadeUpClock()
  const did: string[] = []
  let kept: unknown
  const { moveTo } = createPageStorage({
    file: {
      read: () => kept,
      write(value) {
        kept = value
        did.push('noted')
      },
    },
    profile: () => ({
      readStorage: async (from) => ({ from }),
      changeStorage: async (to, { from }) => void did.push(`${from} to ${to}`),
      clear: async ({ origin }) => void did.push(`${origin} cleared`),
    }),
    isPlace: (origin) => origin === tunnel,
    clock,
    log: assert.fail,
  })
  for (const origin of [first, first, second, tunnel, first]) {
    await moveTo(origin)
    did.push('page shows')
    await clock.pass(3_000)
  }
  assert.deepEqual(did, [
    ...['noted', 'page shows'],
    'page shows',
    ...[`${first} to ${second}`, 'page shows', 'noted', `${first} cleared`],
    ...[`${second} to ${tunnel}`, 'page shows', 'noted', `${second} cleared`],
    ...['noted', 'page shows'],
  ])
})
