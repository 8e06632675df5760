import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Asked } from '../../../server/http.ts'
import { createProof } from '../../../server/place/environment-id.ts'
import type { Place } from '../../../server/place/place.ts'
import { rows } from '../../../server/place/rows/identity.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { DESCRIPTOR, QUESTION } from '../../ground/server-identity.ts'
import { createKnownServers } from './known-servers.ts'
import { createServerKeys, serverKeysFile } from './server-keys.ts'

const HOME = 'http://192.168.1.20:8799'
const GARAGE = 'aaaaaaaa-0000-4000-8000-000000000001'

test('a server that has a key is believed its name, and nobody else who says it at its address', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'))
  t.after(() => rmSync(folder, { recursive: true }))
  type Answers = (question: string) => object | undefined
  /** What the server of a folder says that goes by this name. */
  const server = (
    dataDir: string,
    { identity = GARAGE, host = new URL(HOME).host, from = '192.168.1.9' } = {},
  ): Answers => {
    const place = {
      identity: () => identity,
      prove: createProof(join(folder, dataDir)),
      updates: { current: () => undefined },
    }
    const made = rows({ ...place, sharedWith: () => 0, workspace: { store: { records() {} } } } as unknown as Place)
    const row = made.find(({ at }) => at.endsWith(DESCRIPTOR))
    return (question) =>
      row?.answer({ headers: { [QUESTION]: question, host }, from } as unknown as Asked<never>) as object
  }
  const nameFrom = async (answers: Answers, origin = HOME) => {
    const { proven } = createServerKeys({ file: serverKeysFile(folder), log: assert.fail })
    const ask = proven(async (_, init) => {
      const question = new Headers(init.headers).get(QUESTION) ?? ''
      return Response.json({ environmentId: GARAGE, ...answers(question) })
    })
    return Object(await (await ask(origin + DESCRIPTOR, {})).json()).environmentId
  }

  const garage = server('garage')
  let heard: object | undefined
  assert.equal(await nameFrom(() => undefined), GARAGE, 'it has no key yet')
  assert.equal(await nameFrom((question) => (heard = garage(question))), GARAGE)
  const strangers: Record<string, Answers> = {
    'without a key': () => undefined,
    'with an answer that it heard': () => heard,
    'with a key of its own': server('stranger'),
    'with a proof of another name': (question) => ({
      ...server('garage', { identity: 'another' })(question),
      environmentId: GARAGE,
    }),
    'with what the server answers at another address': server('garage', { host: 'garage.example' }),
    'with what the server answers them on the open internet': server('garage', { from: '203.0.113.9' }),
    'with nonsense': () => ({ key: 'x', proof: 'x' }),
  }
  for (const [how, answers] of Object.entries(strangers)) assert.equal(await nameFrom(answers), undefined, how)
  assert.equal(await nameFrom(server('garage')), GARAGE, 'it has started anew')
  assert.equal(await nameFrom(() => undefined, 'https://garage.example'), GARAGE, 'encryption says who answers')

  let there = garage
  const servers = createKnownServers({
    file: jsonFile(join(folder, 'known.json')),
    keys: createServerKeys({ file: serverKeysFile(folder), log: assert.fail }),
    fetch: async (_, init) => Response.json(there(new Headers(init.headers).get(QUESTION) ?? '')),
    cookieFetch: assert.fail,
    isTaken: async () => false,
    log: assert.fail,
  })
  await servers.arrived(HOME)
  there = server('restored')
  assert.equal(await servers.stranger(HOME), 'changed', 'the person isn’t told that nothing answers')

  for (const answers of [server('anew'), () => undefined]) {
    createServerKeys({ file: serverKeysFile(folder), log: assert.fail }).forget(HOME, GARAGE)
    assert.equal(await nameFrom(answers), GARAGE, 'the person connected to whoever is there now')
    assert.equal(await nameFrom(answers), GARAGE)
    assert.equal(await nameFrom(garage), undefined, 'what the other one left in the window is not for this one')
  }
})
