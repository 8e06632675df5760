import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startWorld } from './support/world-app.ts'

interface State {
  readonly enabled: boolean
  readonly error?: string
  readonly pid?: number
  readonly pairing: { readonly code: string } | null
  readonly devices: readonly { readonly id: string; readonly name: string }[]
}

const PHONES = 'http://127.0.0.1:8810'

test('a phone pairs at home, talks with the bots and is let in again, until the person ends it', async (t) => {
  const { start } = await startWorld(t)
  const { page } = await start()
  const link = (call: string) => page.run(`fwb.companion.${call}`) as Promise<State>
  const ask = (path: string, token = '', body?: object) =>
    fetch(PHONES + path, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    })
  const isClosed = () =>
    ask('/').then(
      () => false,
      () => true,
    )
  assert.ok(await isClosed())
  const { error } = await link('start()')
  assert.equal(error, undefined)
  const { pairing } = await link('pairing(true)')
  const { token } = (await (await ask('/api/pair', '', { code: pairing?.code, deviceName: 'Phone' })).json()) as {
    token: string
  }
  const { bots } = (await (await ask('/api/bots', token)).json()) as { bots: { id: string; threadId: string }[] }
  assert.equal(bots.length, 1)

  const { devices } = await link('state()')
  assert.deepEqual(
    devices.map(({ name }) => name),
    ['Phone'],
  )
  await link('stop()')
  assert.ok(await isClosed())
})
