import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { createCarriers } from '../../desktop/moves/cloud-send/carriers.ts'
import { moveFile } from '../../desktop/moves/one-home/move-file.ts'
import type { OneHomeNeeds } from '../../desktop/moves/one-home/needs.ts'
import { createOneHome } from '../../desktop/moves/one-home/one-home.ts'
import { type Blade, createBlade } from './cuts.ts'
import { cutSession, openTwoPlaces } from './send-between.ts'

const LONGEST_MS = 6 * 3_600_000

/** This computer and My Cloud in one process, and the app that moves everything from one to the other, over and over. */
export async function openTwoHomes(home: string) {
  const two = await openTwoPlaces(home, createCarriers())
  const { clock, here, there, to } = two

  /** The app as it starts. It goes on until the move is done, or the app is killed. */
  async function run(blade: Blade = createBlade()) {
    let asking = 0
    const counted: Blade = {
      ...blade,
      async request(name, ask) {
        asking += 1
        try {
          return await blade.request(name, ask)
        } finally {
          asking -= 1
        }
      },
    }
    const file = (name: string) => {
      const path = join(home, name)
      const real = jsonFile(path)
      const write = (value: unknown) => blade.write(`${name} ${phaseIn(value)}`, () => real.write(value))
      return moveFile({ path, log() {}, file: { ...real, write } })
    }
    const send = await two.start({ clock, blade: counted })
    const local = (method: string, route: string, body?: unknown) =>
      counted.request(`${method} ${route} here`, () => here.call(method, route, body))
    const json = async (route: string) => {
      const { ok, body } = await local('GET', route)
      if (!ok) throw new Error('This computer did not answer.')
      return body
    }
    const needs: OneHomeNeeds = {
      signInKnown: () => true,
      cloud: () => ({ ...MINE, origin: to.origin, machine: to.origin }),
      ownCopy: () => true,
      send: {
        ...send,
        move: (options) => send.send({ ...options, reason: 'move' }),
      },
      local: {
        call: local,
        json,
        async freeze(cloud) {
          const { ok, body } = await local('POST', '/api/move/freeze', { cloud })
          if (ok) return { frozen: true }
          return body as { busy: string }
        },
        async unfreeze() {
          if (!(await local('DELETE', '/api/move/freeze', {})).ok) throw new Error('It could not go on.')
        },
        frozen: async () => ((await json('/api/move/freeze')) as { frozen: boolean }).frozen,
        marker: async () => (await json('/api/move/freeze')) as { frozen: boolean },
        forget: async () => {},
      },
      session: async () => cutSession({ ...there, close: async () => {} }, counted),
      release: async () => {},
      lastInput: () => Number.NEGATIVE_INFINITY,
      idle: () => undefined,
      installation: async () => 'here',
      me: async () => ({ holder: 'here', environmentId: two.from.identity(), names: [] }),
      version: '1.0.0',
      openHome() {},
      openLocal() {},
      restart() {},
      settled: async () => {},
    }
    const log: string[] = []
    const app = createOneHome({
      needs,
      files: { journal: file('one-home.json'), keep: file('one-home-keep.json') },
      clock,
      log: (line) => log.push(line),
    })
    let isOver = false
    void blade.fell.then(() => {
      isOver = true
    })
    const until = clock.now() + LONGEST_MS
    void app.kick().catch(() => {})
    while (!isOver && app.journal()?.phase !== 'done') {
      for (let still = 0; still < 5 && !isOver; still = asking ? 0 : still + 1) await new Promise(setImmediate)
      if (isOver) return
      if (clock.now() > until) throw new Error(`The move never ended: ${log.slice(-5).join('\n')}`)
      if (app.journal()?.phase !== 'done') await clock.pass(clock.waits()[0] ?? 1_000)
    }
    app.close()
  }
  return { ...two, run }
}

const MINE = { account: 'ana', ready: true, moves: true, ended: false, paid: false, verified: true }
const phaseIn = (value: unknown) => String(Object(value).phase)
