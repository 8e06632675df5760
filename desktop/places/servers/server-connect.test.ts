import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createServerConnect } from './server-connect.ts'
import type { FoundServer } from './server-probe.ts'

test('a server opens only once it has answered, and for a link only when the person agrees', async () => {
  const { shell, web } = createMemoryShell()
  web.reply(`http://nas:8799${DESCRIPTOR}`, () => Response.json({ environmentId: 'nas', label: 'NAS' }))
  web.fail(`https://nas:8799${DESCRIPTOR}`)
  const { connect, connectAsking } = createServerConnect({
    fetch: shell.profiles.get().fetch,
    ownEnvironmentId: async () => undefined,
    tailnet: () => false,
    t: englishText.t,
  })
  const did: unknown[] = []
  const open = async ({ origin, code }: FoundServer, name?: unknown) => void did.push([origin, code, name])
  const person = (agrees: boolean) => ({
    open,
    async ask({ label }: FoundServer) {
      did.push(label)
      return agrees
    },
  })
  const code = 'ABCD-EFGH-JKMN'

  assert.deepEqual(await connect('nas:8799', 'abcd efgh jkmn', open), { outcome: 'connected', label: 'NAS' })
  assert.deepEqual(await connect('nas:8799', 'x', open), { outcome: 'problem', problem: 'notACode' })
  assert.deepEqual(did.splice(0), [['http://nas:8799', code, undefined]])

  const link = `http://nas:8799/pair#code=${code}`
  assert.equal(await connectAsking(link, 'Mine', person(false)), false)
  assert.equal(await connectAsking(link, 'Mine', person(true)), true)
  assert.deepEqual(did.splice(0), ['NAS', 'NAS', ['http://nas:8799', code, 'Mine']])

  await assert.rejects(connectAsking('http://pro.example', '', person(true)), /^Error: pro\.example is on the open/)
  await assert.rejects(connectAsking(undefined, '', person(true)), /such as http:\/\/192\.168\.1\.20:8799\.$/)
  assert.deepEqual(did, [])
})
