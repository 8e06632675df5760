import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { createProof } from '../../server/place/environment-id.ts'
import { QUESTION } from '../ground/server-identity.ts'
import { withSsh } from '../places/environments/edits.ts'
import { createLaunchTimes } from '../presence/telemetry/launch-times.ts'
import { wireGround } from './ground.ts'
import { whoHears } from './who-hears.ts'

test('no request with the window’s sign-in goes to whoever has a server’s address in the next network', async () => {
  const { shell, web } = createMemoryShell()
  const launching = { hasOrganizationLink: false, hasCloudLink: false, hidden: false, softwareRendering: false }
  const ways: Record<string, 'up' | 'down'> = {}
  const tell = whoHears(() => undefined, assert.fail)
  const start = () =>
    wireGround({
      shell,
      launching: { ...launching, log: assert.fail, logPath: '' },
      times: createLaunchTimes(),
      env: {},
      tell,
      tunnel: (id) => ways[id],
    })
  const server = 'http://192.168.1.20:8799'
  const environmentId = 'aaaaaaaa-0000-4000-8000-000000000001'
  const prove = createProof(shell.life.folder('data'))
  const answers = (proof: typeof prove | undefined) =>
    web.reply(`${server}/.well-known/marlzelk/environment`, ({ headers }) =>
      Response.json({
        environmentId,
        ...proof?.({ environmentId, host: '192.168.1.20:8799', question: new Headers(headers).get(QUESTION) ?? '' }),
      }),
    )

  answers(prove)
  await start().knownServers.arrived(server)
  await start().cookieRequests.fetch(`${server}/api/bots`, {})
  answers(undefined)
  await assert.rejects(start().cookieRequests.fetch(`${server}/api/auth/logout`, { method: 'POST' }), /met/)
  assert.ok(!web.requests.some(({ url }) => url.endsWith('/logout')))
  await assert.rejects(start().openSocket('ws://192.168.1.20:8799/api/link', {}), /met/)

  // Nor to whoever has this computer's end of a way that is closed.
  const { places, cookieRequests, openSocket } = start()
  const garage = { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' }
  const origin = 'http://127.0.0.1:47100'
  places.persistEnvironments(withSsh(places.current(), { id: 'garage', origin, ssh: garage }, () => ''))
  web.reply(`${origin}/api/bots`, () => Response.json([]))
  await assert.rejects(cookieRequests.fetch(`${origin}/api/bots`, {}), /closed/)
  await assert.rejects(openSocket('ws://127.0.0.1:47100/api/link', {}), /closed/)
  ways.garage = 'up'
  await cookieRequests.fetch(`${origin}/api/bots`, {})
})
