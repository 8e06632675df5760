import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import type { Fetch } from '../../ground/requests.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { openServerSession } from './own-server.ts'
import { createOwnerWords } from './owner-words.ts'

const ANOTHER = 'a3f1c2d4-0000-4000-8000-000000000001'

/** A server of the person's own, and the window that is signed in there. */
async function garage(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'own-server-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const server = await world.server({ name: 'Garage' })
  const window = openWorldWindow(world)
  await window.signIn(server)
  const sent: string[] = []
  const noting =
    (fetch: Fetch, how: string): Fetch =>
    (url, init) => {
      sent.push(`${how} ${new URL(url).pathname}`)
      return fetch(url, init)
    }
  const met = { read: () => null, write() {} }
  const needs = { fetch: noting(world.fetch, 'open'), cookieFetch: noting(window.fetch, 'signed in'), clock, met }
  const place = { id: 'g', kind: 'remote', name: 'Garage', origin: server.origin } as const
  const environmentId = server.identity()
  const open = () => openServerSession({ ...place, environmentId }, { ...needs, t: englishText.t })
  return { clock, server, window, sent, needs, place, open }
}

test('a session opens only where the same server answers and is the person’s alone', async (t) => {
  const { server, window, sent, open } = await garage(t)
  const session = await open()
  assert.equal((await session.call('GET', '/api/bots?messages=0')).ok, true)
  await session.close()
  assert.equal((await session.call('GET', '/api/bots?messages=0')).ok, true, 'the window stays signed in')

  server.wish({ identity: ANOTHER })
  sent.length = 0
  await assert.rejects(open(), { code: 'other_server', message: /Another server answers at the address of Garage/ })
  assert.deepEqual(sent, ['open /.well-known/marlzelk/environment'], 'a stranger gets no cookie')
  server.wish({})
  await window.signIn(server, { role: 'member' })
  await assert.rejects(open(), { code: 'not_own', message: /Garage has other people on it now/ })
  window.signOut(server)
  await assert.rejects(open(), { code: 'signed_out', status: 401, message: "This app isn't signed in to Garage." })
  await server.stop()
  await assert.rejects(open(), { code: 'unreachable' })
})

test('a server is asked whose it is every ten minutes, and a silent one every minute', async (t) => {
  const { clock, server, sent, needs, place } = await garage(t)
  let told = 0
  const words = createOwnerWords({ ...needs, environments: () => [place], changed: () => (told += 1), log() {} })
  const askedAfter = async (ms: number) => {
    await clock.pass(ms)
    sent.length = 0
    words.refresh()
    words.refresh()
    await clock.pass(1)
    return sent.length
  }
  assert.equal(words.owns(place), false)
  assert.deepEqual([await askedAfter(0), words.owns(place), told], [2, true, 1])
  assert.equal(await askedAfter(599_000), 0)
  await server.stop()
  assert.deepEqual([await askedAfter(1_000), words.owns(place), told], [1, false, 2])
  assert.deepEqual([await askedAfter(59_000), await askedAfter(1_000)], [0, 1])
})

test('a server is the person’s as soon as the window has signed in there', async (t) => {
  const { clock, server, window, needs, place } = await garage(t)
  const words = createOwnerWords({ ...needs, environments: () => [place], changed() {}, log() {} })
  window.signOut(server)
  words.refresh()
  await clock.pass(1)
  assert.equal(words.owns(place), false)
  await window.signIn(server)
  words.arrived(server.origin)
  await clock.pass(1)
  assert.equal(words.owns(place), true)

  // The page they signed in with had come before that.
  const later = createOwnerWords({ ...needs, environments: () => [place], changed() {}, log() {} })
  window.signOut(server)
  await later.refresh()
  await window.signIn(server)
  await later.refresh()
  assert.equal(later.owns(place), true)
})
