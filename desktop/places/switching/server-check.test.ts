import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createServerCheck } from './server-check.ts'

const origin = 'https://studio.example'
const studio = { kind: 'remote', id: 's', name: 'Studio', origin } as const

test('a server that doesn’t answer leaves the window where it is until it does, or goes off the list', async () => {
  const { shell, web, person, seen } = createMemoryShell()
  let online = true
  const forgotten: string[] = []
  const anew: string[][] = []
  let taken: 'here' | 'in this network' | undefined
  const opens = createServerCheck({
    fetch: shell.profiles.get().fetch,
    online: () => online,
    desk: shell.desk,
    forget: async (id) => forgotten.push(id),
    isTaken: async () => taken === 'here',
    isStranger: async () => taken !== undefined,
    tunnelReady: assert.fail,
    connectAnew: async (...server) => anew.push(server),
    t: englishText.t,
  })
  const never = () => false
  const answers = (status: number) =>
    web.reply(`${origin}/.well-known/marlzelk/environment`, () => new Response('', { status }))
  answers(401)
  assert.equal(await opens(studio, never), true)

  answers(502)
  assert.equal(await opens(studio, () => true), false)
  assert.deepEqual(seen.boxes, [], 'the person has clicked elsewhere')
  const patient = opens(studio, never)
  await until('the question', () => seen.boxes.length > 0)
  answers(200)
  assert.match((await person.answer('Try again')).message, /Studio/)
  assert.equal(await patient, true)

  for (taken of ['here', 'in this network'] as const) {
    const moved = opens(studio, never)
    assert.match((await person.answer('Connect')).detail ?? '', /^https:\/\/studio\.example\nAnother server answers/)
    assert.deepEqual([await moved, anew.splice(0)], [false, [[origin, 'Studio']]])
  }

  taken = undefined
  for (const [button, gone, failure, why] of [
    ['Cancel', [], 'ERR_CERT_DATE_INVALID', /certificate .* may have expired/],
    ['Cancel', [], 'getaddrinfo EAI_AGAIN', /^Nothing answers/],
    ['Cancel', [], 'connect ENETUNREACH', /^This computer isn’t connected/],
    ['Remove from list', ['s'], 'ERR_CONNECTION_REFUSED', /^Nothing answers/],
  ] as const) {
    web.fail(`${origin}/.well-known/marlzelk/environment`, failure)
    online = failure !== 'connect ENETUNREACH'
    const opening = opens(studio, never)
    assert.match((await person.answer(button)).detail ?? '', why)
    assert.deepEqual([await opening, forgotten], [false, gone])
  }
})

test('a server that takes its time opens to whoever tries again', async () => {
  const { shell, person } = createMemoryShell()
  const clock = createMadeUpClock()
  const opens = createServerCheck({
    fetch: (_, { signal }) =>
      new Promise((answer, fail) => {
        signal?.addEventListener('abort', () => fail(signal.reason))
        clock.after(5_000, () => answer(new Response()))
      }),
    online: shell.power.online,
    desk: shell.desk,
    forget: assert.fail,
    isTaken: async () => false,
    isStranger: () => new Promise((answer) => void clock.after(5_000, () => answer(false))),
    tunnelReady: assert.fail,
    connectAnew: assert.fail,
    clock,
    t: englishText.t,
  })
  const opening = opens(studio, () => false)
  await clock.pass(3_000)
  await person.answer('Try again')
  let opened: boolean | undefined
  void opening.then((yes) => {
    opened = yes
  })
  await clock.pass(5_000)
  assert.equal(opened, true, 'it is asked twice, one question after the other')
})

test('whoever answers at the address of a server behind SSH isn’t asked before the way to it is open', async () => {
  const { shell, web, person } = createMemoryShell()
  const waited: number[] = []
  const opens = createServerCheck({
    fetch: shell.profiles.get().fetch,
    online: shell.power.online,
    desk: shell.desk,
    forget: assert.fail,
    isTaken: async () => false,
    isStranger: async () => false,
    tunnelReady: async (_, ms) => waited.push(ms) > 1,
    connectAnew: assert.fail,
    t: englishText.t,
  })
  const ssh = { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' }
  web.reply(`${origin}/.well-known/marlzelk/environment`, () => Response.json({}))
  const opening = opens({ ...studio, ssh }, () => false)
  await until('the question', () => waited.length > 0)
  assert.equal(web.requests.length, 0)
  await person.answer('Try again')
  assert.equal(await opening, true)
  assert.deepEqual(waited, [0, 20_000])
})
