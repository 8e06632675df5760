import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { wireGround } from './ground.ts'

test('no request with the window’s sign-in goes to whoever has a server’s address in the next network', async () => {
  const { shell, web } = createMemoryShell()
  const launching = { hasOrganizationLink: false, hasCloudLink: false, hidden: false, softwareRendering: false }
  const start = () =>
    wireGround({ shell, launching: { ...launching, log: assert.fail, logPath: '' }, env: {}, placesChanged: [] })
  const server = 'http://192.168.1.20:8799'
  const isThere = (sign: string) =>
    web.reply(`${server}/.well-known/marlzelk/environment`, () =>
      Response.json({ environmentId: `${sign.repeat(8)}-0000-4000-8000-000000000001` }),
    )

  isThere('a')
  await start().knownServers.arrived(server)
  isThere('b')
  await assert.rejects(start().cookieRequests.fetch(`${server}/api/auth/logout`, { method: 'POST' }), /met/)
  assert.ok(!web.requests.some(({ url }) => url.endsWith('/logout')))
})
