import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createPageStorage } from './page-storage.ts'

test('what pages keep comes along to another port, but never from one at which a saved server is reached', async () => {
  const [first, second, tunnel] = ['http://127.0.0.1:8799', 'http://127.0.0.1:18799', 'http://127.0.0.1:28799']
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
      copyStorage: async (from, to) => void did.push(`${from} to ${to}`),
      clear: async ({ origin }) => void did.push(`${origin} cleared`),
    }),
    isPlace: (origin) => origin === tunnel,
    log: assert.fail,
  })
  for (const origin of [first, first, second, tunnel, first]) await moveTo(origin)
  assert.deepEqual(did, [
    'noted',
    ...[`${first} to ${second}`, 'noted', `${first} cleared`],
    ...[`${second} to ${tunnel}`, 'noted', `${second} cleared`],
    'noted',
  ])
})
