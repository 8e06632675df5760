import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startScreen } from '../platform/linux/display/test-screen.ts'
import { openWorld } from '../server/world.ts'
import { freePort, freshHome, startApp, until } from './support/app.ts'
import { pagesAt } from './support/devtools.ts'
import { startSession } from './support/session.ts'

test('the person signs this computer in, whose services reach their server, and a sign-out leaves nothing', async (t) => {
  const screen = await startScreen({ manager: true })
  t.after(screen.stop)
  const home = freshHome()
  t.after(home.remove)
  const session = await startSession(t, home.folder)
  const world = await openWorld({ home: home.folder })
  t.after(world.close)
  await world.cloud({ name: 'My Cloud' })
  const hosted = await world.hosted()
  const { NODE_EXTRA_CA_CERTS = '', KIV_CLOUD_ORIGIN = '' } = await world.environment()
  const env = {
    ...session.env,
    NODE_EXTRA_CA_CERTS,
    KIV_CLOUD_ORIGIN,
    KIV_TEST_DEVTOOLS_PORT: String(await freePort()),
  }
  const file = join(home.folder, 'Marlzelk/cloud-account-custom.bin')

  /** What this computer's server was told last of the pages that a sign-in includes. */
  const pagesAccess = () =>
    home.record().findLast(({ message }) => message?.type === 'marlzelk:included-pages')?.message.access

  async function start() {
    const app = startApp(home, [], env)
    t.after(() => app.kill('SIGKILL'))
    const page = await pagesAt(Number(env.KIV_TEST_DEVTOOLS_PORT)).showing('Your team is at home')
    const account = (call: string) =>
      page.run(`fwb.cloudAccount.${call}()`) as Promise<{ status: string; message?: string }>
    const becomes = (status: string) => until(status, async () => (await account('state')).status === status)
    return { app, account, becomes }
  }

  const first = await start()
  await first.becomes('signed-out')
  await first.account('begin')
  const address = await until('the browser', () => session.pages()[0])
  const { searchParams } = new URL(address)
  const body = JSON.stringify({ code: searchParams.get('code'), email: 'ana@example.com' })
  await world.fetch(`${hosted.origin}/cloud/desktop/device`, { method: 'POST', body })
  await first.becomes('connected')
  assert.equal(statSync(file).mode & 0o777, 0o600)
  assert.doesNotMatch(readFileSync(file, 'latin1'), /kiv_device_|ana@/)
  assert.equal(hosted.asked().find(({ url }) => url.endsWith('/authorize'))?.who, 'nobody')
  await until('access to pages', () => pagesAccess()?.url.startsWith(hosted.origin))

  first.app.kill('SIGKILL')
  await first.app.ended
  const second = await start()
  await second.becomes('connected')
  // The service takes its time to hear of it, and the person quits at once.
  hosted.wish({ wishes: [{ at: 'DELETE ', after: 1_000 }] })
  void second.account('signOut').catch(() => {})
  await until('the sign-out', () => !existsSync(file))
  await until('its end for the server', () => pagesAccess() === null)
  second.app.kill('SIGTERM')
  await second.app.ended
  assert.deepEqual(
    readdirSync(join(file, '..')).filter((name) => name.startsWith('cloud-account')),
    [],
  )
  assert.equal(hosted.asked().filter(({ method }) => method === 'DELETE').length, 1)
})
