import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpPortal, ends, grant, ORIGIN, policy, words } from './made-up-portal.ts'

const unreadable = () => Promise.reject(Object.assign(new Error('unreadable'), { code: 'unreadable_record' }))
const locked = () => Promise.reject(new Error('locked'))
const saved = { ...grant, policy: { ...policy, organizationName: 'Acme' } }

test('the saved sign-in is there at once, and its rules before anything goes to the network', async () => {
  const { client, told, answers, asked, session, config, packages } = createMadeUpPortal({ saved })
  session.policy = policy
  assert.equal(client.policyKnown(), false)
  answers['GET /api/public/config'] = () => {
    told.push('network')
    assert.equal(packages.shift()?.[0], 'restore')
    return Response.json(config)
  }
  await client.start()
  await client.whenRestored()
  assert.deepEqual(
    told.map((one) => one.split(' ')[0]),
    ['policy', 'identity', 'policy', 'network', 'connection', 'policy'],
  )
  const { token: _, expiresAt: __, ...identity } = grant
  assert.deepEqual(JSON.parse(told[1]?.replace('identity ', '') ?? ''), identity)
  assert.deepEqual([client.state().status, client.policy()?.remoteAccess], ['connected', false])
  assert.deepEqual(asked, ['GET /api/public/config', 'GET /api/desktop/session as t'])
})

test('only a record that can never be read is removed', async () => {
  const cases: [name: string, record: unknown, read?: () => Promise<unknown>][] = [
    ['another key’s', 'bytes', unreadable],
    ['no sign-in', { ...grant, token: 'kiv_x' }],
  ]
  for (const [name, record, read] of cases) {
    const { client, file } = createMadeUpPortal({ saved: record })
    if (read) file.read = read
    assert.deepEqual(words([await client.start()]), ['signed-out removed'], name)
    assert.deepEqual([file.record, client.policyKnown()], [null, true], name)
  }
})

test('behind a locked keyring it waits, is told once, and nobody signs in over it', async () => {
  const { client, clock, file, states, told, asked } = createMadeUpPortal({ saved })
  const { read } = file
  file.read = locked
  assert.deepEqual(words([await client.start()]), ['unavailable restoreFailed'])
  await client.whenRestored()
  assert.deepEqual(clock.waits(), [15_000])
  await clock.pass(15_000)
  assert.deepEqual(clock.waits(), [30_000])
  await clock.pass(90_000)
  assert.deepEqual([clock.waits(), states.length, told, client.policyKnown()], [[60_000], 1, [], false])
  await assert.rejects(client.begin({ portalOrigin: ORIGIN }), /Unlock your system keychain before/)
  await client.cancel()
  assert.deepEqual([file.record, asked], [saved, []])

  file.read = read
  const found = await client.begin({ portalOrigin: 'https://another.example' })
  assert.deepEqual([found.status, found.email], ['connected', grant.email])

  const opened = createMadeUpPortal({ saved })
  opened.file.read = locked
  await opened.client.start()
  opened.file.read = read
  await opened.client.readAgain()
  assert.deepEqual([opened.client.state().status, opened.clock.waits()], ['connected', [60_000]])

  const other = createMadeUpPortal({ saved })
  other.file.read = locked
  await other.client.start()
  assert.deepEqual(words([await other.client.disconnect()]), ['signed-out disconnected portalUnreachable'])
  assert.deepEqual([other.file.record, other.client.policyKnown(), other.client.policy()], [null, true, undefined])
})

test('disconnected, nothing is left here; the person hears what is left to do elsewhere', async () => {
  const { client, clock, answers, asked, file, server } = createMadeUpPortal({ saved: grant })
  await client.start()
  answers['DELETE /api/desktop/session'] = ends.nothing
  server.confirms = async (what) => {
    if (what === 'connection') throw new Error('silent')
  }
  const { write } = file
  file.write = locked
  const failed = 'unavailable clearFailed runtimeRunning portalUnreachable'
  assert.deepEqual(words([await client.disconnect()]), [failed])
  await assert.rejects(client.begin({ portalOrigin: ORIGIN }), /Disconnect your current organization/)
  await assert.rejects(client.requestBackup('/api/desktop/backups'), /Reconnect your organization/)

  file.write = write
  answers['DELETE /api/desktop/session'] = ends.refusal(401, 'invalid_token')
  server.confirms = async () => {}
  const again = client.disconnect()
  await assert.rejects(client.begin({ portalOrigin: ORIGIN }), /Wait for company sign-out/)
  assert.deepEqual(await again, { status: 'signed-out' })
  assert.equal(asked.filter((one) => one === 'DELETE /api/desktop/session as t').length, 2)
  assert.deepEqual([file.record, clock.waits()], [null, []])
})

test('an app that ends waits for neither the server’s word nor anything else to remove the sign-in', async () => {
  const { client, file, server, asked } = createMadeUpPortal({ saved: grant })
  await client.start()
  server.confirms = () => new Promise(() => {})
  void client.disconnect()
  client.close()
  await client.removal()
  await client.revocation()
  assert.deepEqual([file.record, asked.at(-1)], [null, 'DELETE /api/desktop/session as t'])
})

test('what began under one sign-in ends with it', async () => {
  const { client, answers, asked } = createMadeUpPortal({ saved: grant })
  await client.start()
  const generation = client.generation()
  const part = `/api/desktop/backups/${'0'.repeat(36)}/parts/1`
  answers[`PUT ${part}`] = () => Response.json({ url: 'there' })
  assert.deepEqual(await client.requestBackup(part, { method: 'PUT', generation }), { url: 'there' })
  await assert.rejects(client.requestBackup('/api/desktop/session'), /Unsupported/)
  const late = client.requestBackup('/api/desktop/backups')
  const changed = assert.rejects(late, /connection changed/)
  await client.disconnect()
  await changed
  const before = asked.length
  await assert.rejects(client.requestBackup('/api/desktop/backups', { generation }), /connection changed/)
  assert.equal(asked.length, before)
})
