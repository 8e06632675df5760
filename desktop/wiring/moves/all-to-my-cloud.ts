import { readMoves } from '../../moves/bot-moves/move-record.ts'
import { moveTeams } from '../../moves/bot-moves/move-teams.ts'
import type { CloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { createHomeByThemselves } from '../../moves/one-home/by-themselves.ts'
import { endWelcome } from '../../moves/one-home/end-welcome.ts'
import type { FirstChoice } from '../../moves/one-home/first-choice.ts'
import type { GoneCheck } from '../../moves/one-home/gone-check.ts'
import type { LeaseUser } from '../../moves/one-home/move-lease.ts'
import { moveStatus } from '../../moves/one-home/move-status.ts'
import { createMoveStatusSender } from '../../moves/one-home/move-status-sender.ts'
import type { OneHomeCloud } from '../../moves/one-home/needs.ts'
import { createOneHome } from '../../moves/one-home/one-home.ts'
import { type createThisComputer, installationOf } from '../../moves/one-home/this-computer.ts'
import { waysHome } from '../../moves/one-home/ways-home/ways-home.ts'
import type { Everywhere } from '../everywhere.ts'
import { wireHomecoming } from './homecoming.ts'
import type { openLeavingHome } from './leaving-home.ts'
import type { openMoveTable } from './move-table.ts'
import type { OwnHomeWiring } from './own-home.ts'

type Needs = Pick<Everywhere, 'shell' | 'path' | 'account' | 'localServer' | 't' | 'log'> &
  Pick<ReturnType<typeof openLeavingHome>, 'file' | 'request' | 'needs'> & {
    /** Nobody knows whose this computer's bots are. */
    readonly severalAccounts: () => boolean
    /** All bots go to a server of the person's own instead, or live there. */
    readonly ownHome: Pick<OwnHomeWiring, 'active'>
    readonly thisComputer: ReturnType<typeof createThisComputer>
    /** My Cloud, by what the service says of it now. */
    readonly cloudNow: () => OneHomeCloud | null
    readonly send: CloudSend
    readonly turn: LeaseUser
    readonly table: ReturnType<typeof openMoveTable>
    readonly firstChoice: FirstChoice
    readonly gone: GoneCheck
    /** Their working folders stay here. */
    readonly lend: (folders: readonly string[]) => Promise<void>
    readonly changed: () => void
  }

/** The move of all this computer's bots to My Cloud and back, and what the hosted service hears of it. */
export function wireAllToMyCloud(given: Needs) {
  const { shell, path, account, file, request, thisComputer, cloudNow, send, table, ...more } = given
  const { severalAccounts, ownHome, firstChoice, changed, t, log } = more
  const { local, version } = given.needs

  /** The Cloud that the move goes to. The person's own can be another by now, which must not hear of it. */
  function target() {
    const mine = account.sessions.myCloud()
    const origin = home.journal()?.cloud.origin
    if (!mine || (origin !== undefined && origin !== mine.origin)) throw new Error('This computer has no My Cloud yet.')
    return mine
  }
  const ifThere =
    <Answer>(ask: () => Promise<Answer>) =>
    async () => {
      target()
      return ask()
    }

  /**
   * With several accounts on this computer, no move begins by itself: nobody knows whose the bots are. A server of the
   * person's own that they chose as home comes before My Cloud.
   */
  function cloud(): OneHomeCloud | null {
    const mine = cloudNow()
    const phase = home.journal()?.phase
    const begins = phase === undefined || phase === 'back'
    return mine && (ownHome.active() || (begins && severalAccounts())) ? { ...mine, moves: false } : mine
  }

  /** As the service knows it since its bots moved: with their folder, it may have lost who it was. */
  async function installation() {
    const id = home.journal()?.knownAs
    return id === undefined ? thisComputer.installation() : installationOf(id)
  }
  async function tellService(report: 'reportMove' | 'reportKept') {
    const id = await installation()
    return id !== null && ((await account.client()?.[report]({ installation: id })) ?? false)
  }

  const { ended, ...homecoming } = wireHomecoming({
    path,
    shell,
    account,
    local,
    request,
    archive: given.localServer.archive,
    cameHome: send.cameHome,
    installation,
    movedTo: () => home.journal()?.cloud.origin,
  })
  const intoTeams = () => readMoves(file('team-moves.json').read())

  const home = createOneHome({
    files: { journal: file('one-home.json'), keep: file('one-home-keep.json') },
    ways: { ...waysHome, ...createHomeByThemselves() },
    needs: {
      ...given.needs,
      ...thisComputer,
      ...homecoming,
      installation,
      signInKnown: account.isRestored,
      cloud,
      isOnlyAccount: () => !severalAccounts(),
      today: () => Date.now() - (account.client()?.ahead() ?? 0),
      asleep: account.gate.asleep,
      send: {
        ...send,
        move: (options) => send.send({ ...options, reason: 'move', to: target().origin }),
        check: (options) => send.check({ ...options, to: target().origin }),
        letGo: ifThere(send.letGo),
        takeBack: ifThere(send.takeBack),
      },
      local: {
        ...local,
        async freeze(origin) {
          const bot = table.needsHere()
          return bot ? { busy: bot.name, what: 'bot' } : local.freeze(origin)
        },
      },
      session: async () => account.sessions.at(target(), 'move'),
      lease: { ...given.turn, take: ifThere(given.turn.take) },
      choosing: firstChoice.isOpen,
      auto: () => shell.life.facts.packaged && !severalAccounts() && !ownHome.active(),
      gone: given.gone,
      lend: given.lend,
      settled: () => endWelcome(local),
      inTeams() {
        const teams = moveTeams(account.client()?.state())
        return intoTeams().filter(({ teamDone, team }) => teamDone && teams.some(({ id }) => id === team.id))
      },
      goesOn: (id) => intoTeams().some(({ bot, phase, stopped }) => bot.id === id && !(phase === 'copy' && stopped)),
      written: path('written-at-home'),
      reportMove: () => tellService('reportMove'),
      reportKept: () => tellService('reportKept'),
    },
    onChange() {
      status.changed()
      changed()
    },
    log,
    t,
  })

  const status = createMoveStatusSender({
    status: () =>
      moveStatus({
        journal: home.journal(),
        state: account.client()?.state(),
        kept: home.keeps(),
        facts: home.facts(),
        now: Date.now(),
        version,
      }),
    signIn() {
      const state = account.client()?.state()
      // One that the service ended only gets refusals.
      return state?.status === 'reauth-required' ? undefined : state?.deviceId
    },
    send: async (report) => (await account.client()?.reportMoveStatus(report)) ?? false,
    log,
  })

  return {
    home,
    installation,
    /** What an ended Cloud still holds. */
    ended,
    close() {
      home.close()
      status.close()
    },
  }
}
