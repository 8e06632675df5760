import { join } from 'node:path'
import { createSessionKeeper } from '../../desktop/cloud/sessions/session-keeper.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import type { Fetch } from '../../desktop/ground/requests.ts'
import { type ChosenMovesNeeds, createChosenMoves } from '../../desktop/moves/bot-moves/chosen-moves.ts'
import type { BotMove } from '../../desktop/moves/bot-moves/move-record.ts'
import { createCarriers } from '../../desktop/moves/cloud-send/carriers/carriers.ts'
import { moveFile } from '../../desktop/moves/one-home/move-file.ts'
import type { OneHomeCloud } from '../../desktop/moves/one-home/needs.ts'
import { type Blade, createBlade } from './cuts.ts'
import { openTwoPlaces } from './send-between.ts'

/** This computer and My Cloud in one process, and the app that moves chosen bots from one to the other. */
export async function openHereAndCloud(home: string) {
  const two = await openTwoPlaces(home, createCarriers())
  const { world, clock, here, to } = two
  const path = join(home, 'bot-moves.json')
  const mine: OneHomeCloud = {
    origin: to.origin,
    machine: to.origin,
    account: 'ada',
    ready: true,
    moves: true,
    ended: false,
    paid: true,
    verified: true,
  }
  let cloud: OneHomeCloud | null = mine

  return {
    ...two,
    mine,
    path,
    /** What the hosted service says of My Cloud. */
    say(next: Partial<OneHomeCloud> | null) {
      cloud = next && { ...mine, ...next }
    },
    /** The app as it starts: it knows what its files say, and nothing else. */
    async start({ blade = createBlade(), ...given }: Partial<ChosenMovesNeeds> & { readonly blade?: Blade } = {}) {
      const call: ChosenMovesNeeds['local']['call'] = (method, route, body) =>
        blade.request(`${method} ${route} here`, () => here.call(method, route, body))
      async function json(route: string) {
        const { ok, body } = await call('GET', route)
        if (!ok) throw new Error('This computer did not answer.')
        return body
      }
      const fetch: Fetch = (url, init) =>
        blade.request(`${init.method ?? 'GET'} ${new URL(url).pathname}`, () => world.fetch(url, init))
      const sessions = createSessionKeeper({ fetch, clock })
      const grant = async () => ({ origin: to.origin, code: to.admit() })
      const target = () => (cloud?.origin ? { origin: to.origin, grant } : undefined)
      const journal = moveFile({ path, log() {} })
      return createChosenMoves({
        journal: { ...journal, write: (value) => blade.write('journal', () => journal.write(value)) },
        local: { call, json, frozen: async () => Object(await json('/api/move/freeze')).frozen === true },
        send: await two.start({ blade, clock }),
        cloud: () => cloud,
        target,
        sessionAt: (cloud) => sessions.at(cloud, 'move'),
        turn: { take: async () => null, release: async () => {} },
        gone: async () => null,
        installation: async () => 'laptop',
        clock,
        now: clock.now,
        log() {},
        ...given,
      })
    },
    moves: () => (jsonFile(path).read() as { moves: BotMove[] }).moves,
  }
}
