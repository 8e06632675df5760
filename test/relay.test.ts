import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

interface Heard {
  readonly what: string
  /** The marks of secrets. */
  readonly key: string | null
  readonly relay: { readonly nodes: readonly string[]; readonly token: string } | null
}

test('a paired phone may come by a relay until the person signs out, and knows this computer again afterwards', async (t) => {
  const { start, controlPlane, mailedCode, home } = await startWorld(t, { hasControlPlane: true })
  assert.ok(controlPlane)
  const folder = join(home.folder, '.marlzelk-companion')
  mkdirSync(folder, { mode: 0o700 })
  writeFileSync(join(folder, 'devices.json'), JSON.stringify({ devices: [{ id: 'phone', name: 'Phone', e2eAt: 5 }] }))
  writeFileSync(join(folder, 'development-relay.json'), JSON.stringify({ record: true }))
  /** What the companion would tell a relay now. */
  const told = () => {
    const file = join(folder, 'development-relay.log')
    const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []
    return lines
      .filter(Boolean)
      .map((line): Heard => JSON.parse(line))
      .at(-1)
  }
  const begin = async () => {
    const { app, page } = await start()
    const call = (what: string) => page.run(`fwb.${what}`) as Promise<{ relayToken: { state: string } }>
    return { app, call }
  }

  const first = await begin()
  await first.call("companion.start(['wifi'])")
  await first.call("companionAccount.requestCode('me@example.com')")
  await first.call(`companionAccount.verifyCode('me@example.com', '${mailedCode(controlPlane)}')`)
  assert.equal(told(), undefined)
  await first.call("companion.setRoute('relay', true)")
  const { key, relay } = await until('the relay', told)
  assert.ok(key && relay?.token)
  const asked = () => controlPlane.asked().filter(({ url }) => url.endsWith('/relay-token')).length
  assert.equal(asked(), 1)
  assert.equal((await first.call('companion.state()')).relayToken.state, 'ready')

  await controlPlane.stop()
  void first.call('companionAccount.signOut()').catch(() => {})
  await until('the end of the relay', () => told()?.relay === null, 5_000)
  first.app.kill('SIGTERM')
  await first.app.ended
  rmSync(join(folder, 'development-relay.log'))
  await begin()
  assert.deepEqual(await until('a companion that knows its key', told), { what: 'e2e', key, relay: null })
  assert.equal(asked(), 1)
})
