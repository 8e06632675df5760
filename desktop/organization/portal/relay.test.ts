import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createOrganizationRelay } from './relay.ts'

const FAILED = { message: 'Company models could not be connected to the local runtime.' }

test('what the organization gives counts once the very server that was told confirms it', async () => {
  const posts: object[] = []
  const child = { post: (message: object) => void posts.push(message) } as unknown as Child
  const before = { post() {} } as unknown as Child
  const clock = createMadeUpClock()
  const relay = createOrganizationRelay({ clock, randomId: () => `r${posts.length}` })
  const confirm = (fields: object, from = child) =>
    relay.receive(from, { data: { type: 'marlzelk:managed-desktop-result', ...fields } })

  let isThere = false
  const told = relay.send(child, 'connection', { token: 't' }).then(() => {
    isThere = true
  })
  assert.deepEqual(posts, [{ type: 'marlzelk:managed-desktop', connection: { token: 't' }, requestId: 'r0' }])
  assert.equal(relay.receive(child, { type: 'another', requestId: 'r0', ok: true }), false)
  for (const [fields, from] of [
    [{ requestId: 'r0', ok: true }, before],
    [{ requestId: 'r0', ok: 'yes' }, child],
    [{ requestId: 'r9', ok: true }, child],
  ] as const)
    assert.equal(confirm(fields, from), true)
  await clock.pass(0)
  assert.equal(isThere, false)
  confirm({ requestId: 'r0', ok: true })
  await told

  const ends: [name: string, end: () => unknown][] = [
    ['refused', () => confirm({ requestId: `r${posts.length - 1}`, ok: false })],
    ['silent', () => clock.pass(15_000)],
    ['gone', () => relay.rejectProcess(child)],
  ]
  for (const [name, end] of ends) {
    const failing = assert.rejects(relay.send(child, 'policy', null), FAILED, name)
    await end()
    await failing
  }
  assert.deepEqual(clock.waits(), [])
})

test('without a server, only models are missing', async () => {
  const { send } = createOrganizationRelay()
  await assert.rejects(send(undefined, 'connection', {}), /runtime is not available/)
  await send(undefined, 'connection', null)
  await send(undefined, 'policy', {})
  await send(undefined, 'identity', {})
})
