import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createEmitter } from '../../../platform/emitter.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { PageEvents } from '../../../platform/pages.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { createKnownServers } from './known-servers.ts'
import { holdPageOnTheMove } from './page-on-the-move.ts'

const HOME = 'http://192.168.1.20:8799'
const ON_TAILNET = 'http://box.tail1234.ts.net:8799'
const [GARAGE, STRANGER] = ['a', 'b'].map((sign) => `${sign.repeat(8)}-0000-4000-8000-000000000001`)

test('what the app asks by itself goes only to the server that the person saw at an unencrypted address', async () => {
  const clock = createMadeUpClock()
  let kept: unknown
  const file: JsonFile = {
    read: () => kept,
    write(value) {
      kept = value
    },
  }
  let answers: string | undefined = GARAGE
  let slept = 0
  let address = '10.8.0.2'
  let taken: string | undefined
  const sent: string[] = []
  const start = () =>
    createKnownServers({
      file,
      keys: { proven: (fetch) => fetch, forget: assert.fail },
      async fetch() {
        if (!answers) throw new TypeError('fetch failed')
        return Response.json({ environmentId: answers })
      },
      async cookieFetch(url) {
        sent.push(url)
        return new Response()
      },
      isTaken: async (origin) => origin === taken,
      clock,
      watch() {
        const at = clock.now() + slept
        return () => clock.now() + slept - at
      },
      addresses: () => address,
      log: assert.fail,
    })
  const goes = async (servers: ReturnType<typeof start>, origin = HOME, afterMs = 60_000) => {
    await clock.pass(afterMs)
    await servers.fetch(`${origin}/api/inbox/count`, {}).catch(() => {})
    return sent.splice(0).length === 1
  }

  for (const origin of [HOME, ON_TAILNET])
    assert.equal(await goes(start(), origin), true, 'the person has just saved it')
  assert.equal(await goes(start(), 'http://garage.example:8799'), false, 'anybody on the way could read along')
  answers = STRANGER
  const servers = start()
  for (const origin of [HOME, ON_TAILNET]) assert.equal(await goes(servers, origin), false, 'another network')
  assert.equal(await goes(servers, 'https://garage.example'), true)
  assert.equal(await servers.stranger(HOME), 'changed')
  answers = undefined
  assert.equal(await goes(servers), false)
  assert.equal(await servers.stranger(HOME), 'silent')
  answers = STRANGER
  await servers.arrived(`${HOME}/chat`)
  assert.equal(await goes(servers), true, 'the person set it up anew')

  const hears = async (mayHear: boolean) => {
    await clock.pass(60_000)
    assert.equal(servers.hears(HOME), false, 'the computer may be anywhere by now')
    assert.equal(await servers.mayHear(HOME), mayHear)
    assert.equal(servers.hears(HOME), mayHear)
  }
  await servers.letHear(HOME)
  await hears(true)
  answers = GARAGE
  await servers.arrived(HOME)
  await hears(false)
  assert.equal(servers.hears('https://garage.example'), true)
  assert.doesNotMatch(JSON.stringify(kept), /192/)

  assert.equal(await goes(servers), true)
  answers = STRANGER
  slept = 3_600_000
  assert.equal(await goes(servers, HOME, 1_000), false, 'the computer woke in another network')

  answers = GARAGE
  await servers.arrived(HOME)
  assert.equal(await goes(servers), true)
  answers = STRANGER
  address = '192.168.1.7'
  assert.equal(await goes(servers, HOME, 1_000), false, 'a VPN has ended')

  const here = 'http://localhost:8799'
  assert.equal(await servers.isStranger(here), false)
  taken = here
  assert.equal(await servers.isStranger(here), true, 'another program has its port')
})

test('a server’s page reaches nobody at its address in the next network, before that server answers', async () => {
  const { shell, system } = createMemoryShell()
  const clock = createMadeUpClock()
  const events = createEmitter<PageEvents>()
  let shown = `${HOME}/chat`
  let keptFrom: string | undefined
  const arrived: string[] = []
  const told: unknown[] = []
  const servers = {
    stranger: async () => answers,
    arrived: async (url: string) => void arrived.push(url),
  }
  let answers: 'changed' | 'silent' | undefined
  const page = {
    url: () => shown,
    keepFrom(origin: string | undefined) {
      keptFrom = origin
    },
    run: async () => void told.push(keptFrom),
    on: events.on,
  }
  holdPageOnTheMove(page, { power: shell.power, servers, clock })

  const frame = { main: true } as PageEvents['started']['frame']
  events.emit('started', { url: shown, frame, inPlace: false })
  events.emit('failed', { url: shown, code: -106, text: 'ERR_INTERNET_DISCONNECTED', main: true })
  events.emit('navigated', { url: shown })
  assert.deepEqual(arrived, [], 'an error page says nothing of who is there')
  events.emit('started', { url: shown, frame, inPlace: false })
  events.emit('navigated', { url: shown })
  events.emit('stopped', undefined)
  assert.deepEqual(arrived, [shown], 'whoever answers a frame later may be somebody else')

  system.power('suspend')
  assert.equal(keptFrom, HOME)
  for (const there of ['silent', 'changed', undefined] as const) {
    answers = there
    system.power('resume')
    await clock.pass(5_000)
    assert.equal(keptFrom, there && HOME, there)
  }

  assert.deepEqual(told, [undefined], 'the page hears that it can go on')
  system.move()
  assert.equal(keptFrom, HOME, 'a VPN has ended')
  await clock.pass(0)
  assert.equal(keptFrom, undefined)

  answers = 'changed'
  system.power('resume')
  events.emit('navigated', { url: 'http://127.0.0.1:8799/' })
  assert.equal(keptFrom, undefined, 'the person went elsewhere, and may come back')
  shown = 'https://cloud.example/'
  system.power('resume')
  assert.equal(keptFrom, undefined)
  await clock.pass(0)

  const before = told.length
  shown = `${HOME}/chat`
  answers = undefined
  system.power('resume')
  events.emit('destroyed', undefined)
  await clock.pass(0)
  assert.equal(told.length, before, 'nothing is asked of a window that closed meanwhile, which would end the app')
})
