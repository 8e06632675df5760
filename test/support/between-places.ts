import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { type Fetch, send } from '../../desktop/ground/requests.ts'
import { englishText } from '../../desktop/ground/words/native-text.ts'
import {
  cloudPlace,
  computerPlace,
  type MovePlace,
  serverPlace,
} from '../../desktop/moves/bot-moves/between-places/move-place.ts'
import { createPlaceMoves, type PlaceMovesNeeds } from '../../desktop/moves/bot-moves/between-places/place-moves.ts'
import { createSendRecords } from '../../desktop/moves/cloud-send/send-records.ts'
import { moveFile } from '../../desktop/moves/one-home/move-file.ts'
import { serverKey } from '../../desktop/places/places-together/listed-bots.ts'
import { openWorld } from '../../server/world.ts'
import { type Blade, createBlade } from './cuts.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { ownerAt } from './pass-between.ts'
import { under } from './send-between.ts'
import { takeShortcuts } from './shortcuts.ts'
import { openWorldWindow } from './world-window.ts'

/** This computer, a server of the person's own and their Cloud in one process, and the app that moves bots between them. */
export async function openHousehold(home: string) {
  takeShortcuts()
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  const pc = await world.server({ name: 'PC' })
  const mac = await world.server({ name: 'Mac mini' })
  const cloud = await world.cloud({ name: 'My Cloud', wakesMs: 0 })
  const window = openWorldWindow(world)
  await window.signIn(pc)
  await window.signIn(mac)
  const file = join(home, 'place-moves.json')
  const key = serverKey(mac.identity())
  /** The places that the app can't name for now. */
  const unnamed = new Set<string>()
  const names = new Map([pc, mac, cloud].map(({ origin, name }) => [origin, name]))

  return {
    ...{ world, clock, window, pc, mac, cloud, file, key, unnamed },
    here: await ownerAt(world, pc),
    there: await ownerAt(world, mac),
    atCloud: await ownerAt(world, cloud),
    moves: () => (jsonFile(file).read() as { moves: Record<string, unknown>[] }).moves,
    /** The app as it starts: it knows what its files say, and nothing else. */
    start({ blade = createBlade(), ...given }: Partial<PlaceMovesNeeds> & { readonly blade?: Blade } = {}) {
      const cut =
        (fetch: Fetch): Fetch =>
        (url, init) => {
          const { origin, pathname } = new URL(url)
          const said = typeof init.body === 'string' ? /"state":"([\w-]+)"/.exec(init.body)?.[1] : undefined
          const name = [init.method ?? 'GET', pathname, said, names.get(origin)].filter(Boolean).join(' ')
          return blade.request(name, () => fetch(url, init))
        }
      const net = { fetch: cut(world.fetch), cookieFetch: cut(window.fetch), clock, t: englishText.t }
      const behind = { id: 'mac', origin: mac.origin, name: mac.name, state: 'ready', reachable: () => true } as const
      const places: Record<string, () => MovePlace> = {
        computer: () =>
          computerPlace({ id: 'computer-pc', name: pc.name, environmentId: pc.identity() }, (route, init) =>
            send(pc.origin + route, { clock, ...init, fetch: net.cookieFetch, credentials: 'include' }),
          ),
        [key]: () => serverPlace(key, { ...behind, environmentId: mac.identity() }, net),
        cloud: () =>
          cloudPlace({ name: cloud.name, environmentId: cloud.identity() }, () =>
            ownerAt({ fetch: net.fetch, clock } as unknown as typeof world, cloud),
          ),
      }
      const journal = moveFile({ path: file, log() {} })
      return createPlaceMoves({
        place: (asked) => (unnamed.has(asked) ? undefined : places[asked]?.()),
        wentTo: ({ key }) => places[key]?.(),
        removed: () => false,
        blocked: () => false,
        journal: { ...journal, write: (value) => blade.write('journal', () => journal.write(value)) },
        records: (from, to) =>
          createSendRecords({
            path: join(home, `place-move-${from}-${to}.json`),
            log() {},
            now: clock.now,
            files: under(blade),
          }),
        arrived() {},
        onChange() {},
        now: clock.now,
        clock,
        log: process.env.LOUD ? console.log : () => {},
        t: englishText.t,
        ...given,
      })
    },
  }
}
export type Household = Awaited<ReturnType<typeof openHousehold>>

export const rover = { id: 'rover', name: 'Rover' }
/** A bot with something of everything that moves with it, and an app's event that doesn't. */
export async function fillWithRover({ call }: Household['here']) {
  const automation = { botId: 'rover', title: 'Call', prompt: 'Answer.', changedAt: 1 }
  const asked = [
    ['POST /api/bots', { ...rover, threadId: 'rover-chat', soul: 'Fetch.' }],
    ['POST /api/bots/rover/skill-template', { name: 'maps', text: 'Read maps.', enabled: true }],
    ['PUT /api/bots/rover/memory/file', { path: 'MEMORY.md', text: 'The person sails.' }],
    ['POST /api/routines', { id: 'r1', botId: 'rover', title: 'Look', prompt: 'Look.', every: 10_000 }],
    ['PUT /api/cloud-send/kind', { v: 1, key: 'webhook:w1', record: automation }],
    ['PATCH /api/webhooks/w1', { enabled: true }],
    ['PUT /api/cloud-send/kind', { v: 1, key: 'app-event:e1', record: automation }],
    ['PATCH /api/app-triggers/e1', { enabled: true }],
    ['POST /api/bots/rover/messages', { text: 'Hello', threadId: 'trip', sendId: 'm1' }],
    ['POST /api/logins', { site: 'bank.test', username: 'me', password: 'hush', bots: ['rover'], exactHost: false }],
  ] as const
  for (const [at, body] of asked) {
    const [method = '', route = ''] = at.split(' ')
    const answer = await call(method, route, body)
    if (!answer.ok) throw new Error(`${at} ${JSON.stringify(answer.body)}`)
  }
}
