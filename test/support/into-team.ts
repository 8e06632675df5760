import { join } from 'node:path'
import type { CloudAccountState } from '../../desktop/cloud/clouds/account-state.ts'
import { createSessionKeeper } from '../../desktop/cloud/sessions/session-keeper.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import type { Fetch } from '../../desktop/ground/requests.ts'
import { createTeamMoves, type TeamMovesNeeds } from '../../desktop/moves/bot-moves/team-moves.ts'
import { createSendRecords } from '../../desktop/moves/cloud-send/send-records.ts'
import { moveFile } from '../../desktop/moves/one-home/move-file.ts'
import { openWorld } from '../../server/world.ts'
import { type Blade, createBlade } from './cuts.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { ownerAt } from './pass-between.ts'
import { under } from './send-between.ts'
import { takeShortcuts } from './shortcuts.ts'

/** My Cloud and a team's Cloud in one process, and the app that moves bots from one to the other. */
export async function openCloudAndTeam(home: string) {
  takeShortcuts()
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  const mine = await world.cloud({ name: 'My Cloud' })
  const acme = await world.cloud({ name: 'Acme', kind: 'team' })
  const pc = await world.server({ name: 'PC' })
  const team = { id: 'acme', name: 'Acme', origin: acme.origin, ready: true }
  const connected: CloudAccountState = {
    status: 'connected',
    account: { id: 'ada', email: 'ada@sea.test' },
    machine: { status: 'ready', origin: mine.origin },
    teams: [{ id: team.id, name: team.name, role: 'member', machine: { status: 'ready', origin: acme.origin } }],
  }
  const codes: string[] = []
  const grant = (place: typeof mine) => async () => {
    codes.push(place.name)
    return { origin: place.origin, code: place.admit(), expiresAt: 0 }
  }
  const file = join(home, 'team-moves.json')
  let state = connected
  /** Bots that aren't brought back when My Cloud ends. */
  const leftMyCloud = new Set<string>()
  const here = await ownerAt(world, pc)

  return {
    world,
    clock,
    mine,
    acme,
    team,
    connected,
    /** Each sign-in code that was spent, by the Cloud that it was for. */
    codes,
    file,
    /** What the hosted service says of the account. */
    say(next: CloudAccountState) {
      state = next
    },
    /** This computer, which shares its bots with My Cloud. */
    here,
    leftMyCloud,
    atHome: await ownerAt(world, mine),
    inTeam: await ownerAt(world, acme),
    /** The app as it starts: it knows what its files say, and nothing else. */
    start({ blade = createBlade(), ...given }: Partial<TeamMovesNeeds> & { readonly blade?: Blade } = {}) {
      const journal = moveFile({ path: file, log() {} })
      const fetch: Fetch = (url, init) => {
        const side = url.startsWith(mine.origin) ? 'home' : 'team'
        return blade.request(`${init.method ?? 'GET'} ${new URL(url).pathname} ${side}`, () => world.fetch(url, init))
      }
      const sessions = createSessionKeeper({ account: () => state.account?.id, fetch: given.fetch ?? fetch, clock })
      return createTeamMoves({
        journal: { ...journal, write: (value) => blade.write('journal', () => journal.write(value)) },
        records: createSendRecords({
          path: join(home, 'team-move-send.json'),
          log() {},
          now: clock.now,
          files: under(blade),
        }),
        account: () => ({ state: () => state }),
        myCloud: () => ({ origin: mine.origin, grant: grant(mine) }),
        teamCloud: ({ origin }) => ({ origin, grant: grant(acme) }),
        sessionAt: (cloud) => sessions.at(cloud, 'team'),
        shared: async () => ({
          local: { call: here.call, frozen: async () => false },
          isSharing: () => true,
          async catchUp() {},
          async sendWritten() {},
          leftMyCloud: (bot) => void leftMyCloud.add(bot),
        }),
        isGone: async () => state.machine?.hold !== undefined,
        fetch,
        clock,
        now: clock.now,
        log() {},
        ...given,
      })
    },
    moves: () => (jsonFile(file).read() as { moves: Record<string, unknown>[] }).moves,
  }
}
