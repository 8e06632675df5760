import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ControlState } from '../../../../server/control.ts'
import { fillWithRover, openHousehold } from '../../../../test/support/between-places.ts'
import { send } from '../../../ground/requests.ts'
import { englishText } from '../../../ground/words/native-text.ts'
import type { ServerKey } from '../../../places/places-together/listed-bots.ts'
import type { ServerRequest } from '../../../this-computer/workspaces/own-copy-guard.ts'
import { createHomeHere } from '../../one-home/home-here.ts'
import { createPersonsPlaces } from './persons-places.ts'
import { createPlaceMovePages } from './place-move-pages.ts'

const MINUTE = 60_000
type Wishes = NonNullable<ControlState['wishes']>

test('the page hears which servers take a bot, and why one doesn’t, before anything moves', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'places-'))
  const house = await openHousehold(home)
  t.after(async () => {
    await house.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { world, window, clock, pc, mac, key, here } = house
  await fillWithRover(here)
  await clock.pass(5_000)

  const net = { fetch: world.fetch, cookieFetch: window.fetch, clock, t: englishText.t, log() {} }
  const request: ServerRequest = (route, init) =>
    send(pc.origin + route, { clock, ...init, fetch: window.fetch, credentials: 'include' })
  const local = createHomeHere({ request, holding: (work) => work() })
  const listed = { key, name: mac.name, environmentId: mac.identity(), state: 'ready' } as const
  const computer = { ...listed, key: 's00000000' as ServerKey, kind: 'home-computer' } as const
  const seen = { bots: [], sections: [], newBot: false, readAt: 0, lastSeenAt: null }
  const behind = { ...listed, id: 'mac', origin: mac.origin, reachable: () => true }
  const own = {
    places: () => [
      { ...seen, ...computer },
      { ...seen, ...listed, kind: 'own-server' as const },
    ],
    place: (asked: string) => (asked === key || asked === computer.key ? behind : null),
    proved: () => behind,
    look() {},
  }
  const places = createPersonsPlaces({
    ...{ ...net, request, local, own },
    installation: async () => 'pc',
    myCloud: () => undefined,
    sessionAt: () => Promise.reject(new Error('no Cloud')),
  })
  const moves = house.start({ place: places.place })
  t.after(moves.close)
  const pages = createPlaceMovePages({
    ...{ ...net, moves, places, own, local },
    blocked: () => false,
    openSaved() {},
    homeFolder: '/home/ana',
  })
  const start = (to: string) => pages['place-move:start']('rover', to).catch((error: Error) => error.message)
  const state = async () => Object(await pages['place-move:state']()).places

  const old = { environmentId: mac.identity(), capabilities: {} }
  const described: Wishes[number] = { at: 'GET /.well-known', answer: { status: 200, body: old } }
  const answers = (status: number, body: object): Wishes[number] => ({
    at: 'POST /api/bot-moves',
    answer: { status, body },
  })
  const cases: [string, Wishes, string][] = [
    ['offline', [{ answer: { status: 502 } }], "Mac mini can't be reached. The move goes on when it's back."],
    ['update', [described, answers(404, {})], 'Update Mac mini to move bots here.'],
    [
      'shared',
      [described, answers(409, { shared: true })],
      "Mac mini has other people on it, so bots don't move there.",
    ],
  ]
  for (const [word, wishes, says] of cases) {
    mac.wish({ wishes })
    assert.deepEqual(await state(), [{ key, name: 'Mac mini', state: word }])
    const asked = mac.asked().length
    assert.equal(await start(key), says)
    assert.equal(mac.asked().length, asked, 'its word is kept for a minute')
    await clock.pass(MINUTE)
  }
  mac.wish({})
  assert.equal(await start(computer.key), "That place can't be reached.", 'only the app there lets bots in')
  assert.equal(await start('computer'), "That place can't be reached.", 'it lives here')
  assert.deepEqual(await start(key), { started: true })
  assert.equal(moves.cancel('rover'), true)
  await clock.pass(MINUTE)
})
