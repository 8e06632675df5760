import { join } from 'node:path'
import type { OwnerSession } from '../../desktop/cloud/sessions/owner-session.ts'
import { readFile } from '../../desktop/ground/cloud-answer.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { createOneUser } from '../../desktop/ground/one-user.ts'
import { createCarriers } from '../../desktop/moves/cloud-send/carriers/carriers.ts'
import { createBackupHome } from '../../desktop/moves/one-home/backup-home.ts'
import type { OneHomeJournal } from '../../desktop/moves/one-home/journal.ts'
import { moveFile } from '../../desktop/moves/one-home/move-file.ts'
import type { OneHomeCloud, OneHomeNeeds } from '../../desktop/moves/one-home/needs.ts'
import { createOneHome } from '../../desktop/moves/one-home/one-home.ts'
import { waysHome } from '../../desktop/moves/one-home/ways-home/ways-home.ts'
import { type Blade, createBlade } from './cuts.ts'
import { ownerAt } from './pass-between.ts'
import { cutSession, openTwoPlaces } from './send-between.ts'

const LONGEST_MS = 6 * 3_600_000

/** This computer and My Cloud in one process, and the app that moves everything from one to the other, over and over. */
export async function openTwoHomes(home: string, openTo?: Parameters<typeof openTwoPlaces>[2]) {
  const two = await openTwoPlaces(home, createCarriers(), openTo)
  const { clock, here, there, to } = two

  /**
   * The app as it starts. It goes on until the move is done or, with other wishes, as it was told, or until the app is
   * killed. Answers whether it wants to be opened again.
   */
  async function run(
    blade: Blade = createBlade(),
    { isOver = ({ phase }) => phase === 'done', keeps = false, cloud = {}, needs }: Wishes = {},
  ): Promise<boolean> {
    const app = await start(blade, {
      needs: { cloud: () => ({ ...MINE, origin: to.origin, machine: to.origin, ...cloud }), ...needs },
    })
    void (keeps && !app.keeps() ? app.keep(true) : app.kick()).catch(() => {})
    return app.goOn(() => isOver(app.journal() ?? {}))
  }

  /** The app as it starts, before it does anything. */
  async function start(
    blade: Blade,
    {
      open = async () => ({ ...there, close: async () => {} }),
      sending = (send) => send,
      needs: more,
      ways = waysHome,
    }: Parts,
  ) {
    let asking = 0
    /** No time passes meanwhile. */
    const atOnce = async <Result>(work: () => Promise<Result>) => {
      asking += 1
      try {
        return await work()
      } finally {
        asking -= 1
      }
    }
    const counted: Blade = { ...blade, request: (name, ask) => atOnce(() => blade.request(name, ask)) }
    const file = (name: string) => {
      const path = join(home, name)
      const real = jsonFile(path)
      const write = (value: unknown) => blade.write(`${name} ${phaseIn(value)}`, () => real.write(value))
      return moveFile({ path, log() {}, file: { ...real, write } })
    }
    const send = await two.start({ clock, blade: counted, open })
    const local = (method: string, route: string, body?: unknown) =>
      counted.request(`${method} ${route} here`, () => here.call(method, route, body))
    const json = async (route: string) => {
      const { ok, body } = await local('GET', route)
      if (!ok) throw new Error('This computer did not answer.')
      return body
    }
    let opensAgain = false
    const backups = createBackupHome({
      grant: async () => ({ grant: { origin: to.origin, code: to.admit(), expiresAt: Number.MAX_SAFE_INTEGER } }),
      open: async () => cutSession(await ownerAt(two.world, to), counted),
      movedTo: () => to.origin,
      local: { call: local },
      request: (route, { method = 'GET', body = null, headers = {} } = {}) =>
        counted.request(`${method} ${route} here`, () => here.fetch(route, { method, body, headers })),
      archive: createOneUser().hand(),
      folders: [join(home, 'staged')],
      cameHome: send.cameHome,
    })
    // Between its requests, a backup is on its way to the disk.
    const backup = { ...backups, stage: () => atOnce(backups.stage) }
    const needs: OneHomeNeeds = {
      signInKnown: () => true,
      ownCopy: () => true,
      send: sending({ ...send, move: (options) => send.send({ ...options, reason: 'move' }) }),
      local: {
        call: local,
        json,
        async bytes(route) {
          return readFile(await counted.request(`GET ${route} here`, () => here.fetch(route)), 2 ** 30)
        },
        upload: (route, bytes, type = '') =>
          counted.request(`POST ${route} here`, () => here.upload(route, bytes, type)),
        async freeze(cloud, place) {
          const { ok, body } = await local('POST', '/api/move/freeze', { cloud, place })
          if (ok) return { frozen: true }
          return body as { busy: string }
        },
        async unfreeze(how) {
          if (!(await local('DELETE', '/api/move/freeze', how ?? {})).ok) throw new Error('It could not go on.')
        },
        frozen: async () => ((await json('/api/move/freeze')) as { frozen: boolean }).frozen,
        marker: async () => (await json('/api/move/freeze')) as { frozen: boolean },
        forget: async () => {},
      },
      session: async () => cutSession(await open(), counted),
      lastInput: () => Number.NEGATIVE_INFINITY,
      idle: () => undefined,
      installation: async () => 'here',
      me: async () => ({ holder: 'here', environmentId: two.from.identity(), names: [] }),
      version: '1.0.0',
      openHome() {},
      openLocal() {},
      restart() {
        opensAgain = true
      },
      settled: async () => {},
      reportKept: async () => true,
      written: join(home, 'written'),
      again: backup,
      keepHome: backup,
      ...more,
    }
    const log: string[] = []
    const app = createOneHome({
      needs,
      files: { journal: file('one-home.json'), keep: file('one-home-keep.json') },
      ways,
      clock,
      log: (line) => log.push(line),
    })
    let isDead = false
    void blade.fell.then(() => {
      isDead = true
    })

    /** Lets time pass until it has done what it should, or was killed. */
    async function goOn(isDone: () => boolean): Promise<boolean> {
      const until = clock.now() + LONGEST_MS
      const isThere = () => opensAgain || isDone()
      while (!isDead && !isThere()) {
        for (let still = 0; still < 5 && !isDead; still = asking ? 0 : still + 1) await new Promise(setImmediate)
        if (isDead) return false
        if (clock.now() > until) throw new Error(`The move never ended: ${log.slice(-5).join('\n')}`)
        if (!isThere()) await clock.pass(clock.waits()[0] ?? 1_000)
      }
      app.close()
      return opensAgain && !isDead
    }
    return { ...app, file, goOn }
  }
  return { ...two, startSend: two.start, run, start }
}

/** What another home than My Cloud does otherwise. */
interface Parts extends Pick<Parameters<typeof createOneHome>[0], 'ways'> {
  /** Signs the app in there. */
  readonly open?: () => Promise<OwnerSession>
  readonly sending?: (send: OneHomeNeeds['send']) => OneHomeNeeds['send']
  readonly needs: Partial<OneHomeNeeds> & Pick<OneHomeNeeds, 'cloud'>
}

interface Wishes {
  readonly isOver?: (journal: Partial<OneHomeJournal>) => boolean
  /** The person keeps the bots here. */
  readonly keeps?: boolean
  /** What the hosted service says of My Cloud. */
  readonly cloud?: Partial<OneHomeCloud>
  readonly needs?: Partial<OneHomeNeeds>
}

const MINE = { account: 'ana', ready: true, moves: true, ended: false, paid: false, verified: true }
const phaseIn = (value: unknown) => String(Object(value).phase)
