import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { placeKey } from '../../ground/place-key.ts'
import { createLinkCommandsFact } from './link-commands-fact.ts'
import { createLocalComputerGrant } from './local-computer-grant.ts'

const fakeChild = () => {
  const posts: unknown[] = []
  return { posts, post: (message: unknown) => void posts.push(message) } as unknown as Child & { posts: unknown[] }
}
const failing = {
  post() {
    throw new Error('channel closed')
  },
} as unknown as Child

test('each place may run commands only under its own grant, and nobody while lending is paused', () => {
  const child = fakeChild()
  const fact = createLinkCommandsFact({ server: () => child, log: assert.fail })
  fact.observe({ terminal: false, serverCommands: ['identity-1', '', 7] })
  fact.observe({ terminal: false, serverCommands: ['identity-1'] })
  fact.observe({ terminal: true, serverCommands: ['identity-1'], paused: true })
  fact.observe({ terminal: true })
  const type = 'marlzelk:link-commands'
  const known = [
    { type, on: false, places: { cloud: false, [`s${placeKey('identity-1')}`]: true } },
    { type, on: false },
    { type, on: true },
  ]
  assert.deepEqual(child.posts, known)
  fact.serverStarted()
  assert.deepEqual(child.posts, [...known, known[2]], 'a new server hears it again')
})

test('the driver’s connection goes to the current server alone, with each change', () => {
  const [first, second] = [fakeChild(), fakeChild()]
  let current: Child = first
  let connection: unknown = { mode: 'embedded', status: 'ready' }
  const lines: string[] = []
  const grant = createLocalComputerGrant({ connection: () => connection, log: (line) => lines.push(line) })
  grant.changed()
  grant.attach(first, (child) => child === current)
  current = second
  grant.changed()
  assert.equal(first.posts.length, 1)
  connection = [{}]
  grant.attach(second, (child) => child === current)
  assert.deepEqual(second.posts, [{ type: 'marlzelk:local-computer', connection: null }])
  grant.attach(failing)
  assert.deepEqual(lines, ['local computer grant failed: channel closed'])
})
