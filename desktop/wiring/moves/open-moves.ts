import { statfs } from 'node:fs/promises'
import type { WaitingAccount } from '../../cloud/accounts/account-circles.ts'
import { cloudPlanDisk } from '../../cloud/clouds/my-cloud.ts'
import { otherOwnClouds } from '../../cloud/clouds/own-clouds.ts'
import { readMoves } from '../../moves/bot-moves/move-record.ts'
import { moveTeams } from '../../moves/bot-moves/move-teams.ts'
import { cloudOf, isCloudGone } from '../../moves/bot-moves/whose-cloud.ts'
import { createCarriers } from '../../moves/cloud-send/carriers/carriers.ts'
import { createCloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { createMyCloudTarget } from '../../moves/cloud-send/my-cloud.ts'
import { createSendPages, type MoveLine } from '../../moves/cloud-send/send-pages.ts'
import { createSendRecords } from '../../moves/cloud-send/send-records.ts'
import { createKeptSession, type KeptSession } from '../../moves/cloud-sessions/kept-session.ts'
import { createMoveLease, type LeaseUser } from '../../moves/cloud-sessions/move-lease.ts'
import { type CloudTarget, openOwnerSession } from '../../moves/cloud-sessions/owner-session.ts'
import { sparingCodes } from '../../moves/cloud-sessions/spare-codes.ts'
import { createHomeByThemselves } from '../../moves/one-home/by-themselves.ts'
import { endWelcome } from '../../moves/one-home/end-welcome.ts'
import { createFirstChoice } from '../../moves/one-home/first-choice.ts'
import { createGoneCheck } from '../../moves/one-home/gone-check.ts'
import { moveStatus } from '../../moves/one-home/move-status.ts'
import { createMoveStatusSender } from '../../moves/one-home/move-status-sender.ts'
import type { OneHomeCloud } from '../../moves/one-home/needs.ts'
import { createOneHome } from '../../moves/one-home/one-home.ts'
import { oneHomeCloud } from '../../moves/one-home/one-home-cloud.ts'
import { computerName, createThisComputer, installationOf } from '../../moves/one-home/this-computer.ts'
import { waysHome } from '../../moves/one-home/ways-home/ways-home.ts'
import type { Everywhere } from '../everywhere.ts'
import { wireChosenBots } from './chosen-bots.ts'
import { copiedHere, sharedNote } from './folder-notes.ts'
import { wireHomeMirror } from './home-mirror.ts'
import { wireHomecoming } from './homecoming.ts'
import { openLeavingHome } from './leaving-home.ts'
import type { LentComputer } from './lent-computer.ts'
import { openMoveTable } from './move-table.ts'
import type { OwnHomeWiring } from './own-home.ts'

export interface MovesNeeds extends Everywhere {
  readonly lending: () => LentComputer
  /** Nobody knows whose this computer's bots are. */
  readonly severalAccounts: () => boolean
  readonly waitingAccounts: () => readonly WaitingAccount[]
  /** All bots go to a server of the person's own instead, or live there. */
  readonly ownHome: Pick<OwnHomeWiring, 'active' | 'line'>
  /** The line of a bot on its way into a team. */
  readonly teamMove: () => MoveLine | undefined
  readonly botsMoving: () => boolean
  /** Bots on their way by themselves between the person's places stay, where they can. */
  readonly cancelSingle: () => void
  /** Whether a bot lives at a server of the person's. */
  readonly livesAt: (server: string, bot: string) => Promise<boolean>
}

/** Makes all that takes the person's bots to My Cloud, once it is first needed. */
export function openMoves(given: MovesNeeds) {
  const { shell, path, cookieRequests, mainWindow, account, severalAccounts, ownHome, teamMove, t, log } = given
  const { profiles } = shell
  const lend = (folders: readonly string[]) => given.lending().lendProjects(folders)
  const page = () => mainWindow.current()?.page
  const { file, request, source, needs } = openLeavingHome(given)
  const { local, lastInput } = needs
  const thisComputer = createThisComputer({ local, copy: () => copiedHere(given.defaultDir) })

  const kept = createKeptSession({
    open: (target) =>
      openOwnerSession(target, { fetch: profiles.get().fetch, label: 'Move to My Cloud', background: false }),
  })
  const session = kept.user()
  const chosenSession = kept.user()
  /** Nobody waits for what keeps My Cloud in step: it must not keep it awake. */
  const openInStep = (target: CloudTarget) =>
    openOwnerSession(target, { fetch: profiles.get().fetch, label: 'Keep My Cloud in step' })
  const mirrorSession = createKeptSession({ open: sparingCodes(openInStep, { fetch: profiles.get().fetch }) })
  const besideSessions = new Map<string, KeptSession>()
  function beside(origin: string) {
    const client = account.client()
    const listed = otherOwnClouds(client?.state().clouds).find((one) => one.origin === origin && one.status === 'ready')
    if (!client || !listed) return undefined
    const kept = besideSessions.get(origin) ?? createKeptSession({ open: openInStep })
    besideSessions.set(origin, kept)
    return async () => ({
      ...(await kept.at({ origin, grant: () => client.pairHome(listed.id) })),
      close: async () => (await kept.giveAway())?.close(),
    })
  }
  function myCloud() {
    const [origin, client] = [account.myCloud(), account.client()]
    return origin && client ? { origin, grant: () => client.pairHome() } : undefined
  }
  const noCloud = () => new Error('This computer has no My Cloud yet.')
  /** The Cloud that the move goes to. The person's own can be another by now, which must not hear of it. */
  function target() {
    const mine = myCloud()
    const origin = home.journal()?.cloud.origin
    if (!mine || (origin !== undefined && origin !== mine.origin)) throw noCloud()
    return mine
  }
  const lease = createMoveLease({
    async session() {
      const mine = myCloud()
      if (!mine) throw noCloud()
      return kept.at(mine)
    },
    holder: async () => (await thisComputer.me())?.holder ?? null,
    label: () => computerName(local),
    log,
  })

  function shown() {
    const origin = URL.parse(page()?.url() ?? '')?.origin
    if (origin === mainWindow.localOrigin()) return 'local'
    return origin !== undefined && origin === account.myCloud() ? 'cloud' : undefined
  }
  const pages = createSendPages({
    shown,
    page,
    send: () => send,
    lines: { move: lastMove, teamMove, botMove: () => chosen },
  })
  /** How an earlier one ended is no news any more, also if nobody has closed what is said of it. */
  function lastMove() {
    const toServer = ownHome.line()
    if (!toServer) return home
    const before = home.journal()
    const isLast = before !== null && (toServer.journal()?.startedAt ?? 0) > (before.startedAt ?? 0)
    return isLast || !home.view() ? toServer : home
  }
  const send = createCloudSend({
    source,
    cloud: createMyCloudTarget({
      home: myCloud,
      asleep: account.gate.asleep,
      cookieFetch: cookieRequests.fetch,
      reconnect: account.reconnectCloud,
      fetch: profiles.get().fetch,
      sessions: { move: kept.at, mirror: mirrorSession.at },
    }),
    records: createSendRecords({ path: path('cloud-send.json'), log }),
    carriers: createCarriers({
      room: {
        disk() {
          const state = account.client()?.state()
          return state && cloudPlanDisk(state)
        },
        grow: async (sizeGb) => (await account.opened()).growDisk(sizeGb),
      },
    }),
    onChange: pages.tell,
    t,
  })

  const table = openMoveTable(given)
  const gone = createGoneCheck({
    ask: async (origin) => account.client()?.movedTo(origin),
    account: () => account.client()?.state().account?.id,
  })
  const firstChoice = createFirstChoice({ file: file('one-home-choice.json'), local })
  const cloudNow = () => oneHomeCloud(account.client()?.state())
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
  async function movedAs() {
    const id = home.journal()?.knownAs
    return id === undefined ? thisComputer.installation() : installationOf(id)
  }
  const { ended, ...homecoming } = wireHomecoming({
    shell,
    path,
    account,
    local,
    request,
    cameHome: send.cameHome,
    installation: movedAs,
    movedTo: () => home.journal()?.cloud.origin,
  })
  const home = createOneHome({
    files: { journal: file('one-home.json'), keep: file('one-home-keep.json') },
    ways: { ...waysHome, ...createHomeByThemselves() },
    needs: {
      ...needs,
      signInKnown: account.isRestored,
      cloud,
      today: () => Date.now() - (account.client()?.ahead() ?? 0),
      asleep: account.gate.asleep,
      send: {
        ...send,
        move: (options) => send.send({ ...options, reason: 'move', to: target().origin }),
        check: (options) => send.check({ ...options, to: target().origin }),
        letGo: async () => Boolean(target()) && send.letGo(),
        takeBack: async () => Boolean(target()) && send.takeBack(),
      },
      local: {
        ...local,
        async freeze(origin) {
          const bot = table.needsHere()
          return bot ? { busy: bot.name, what: 'bot' } : local.freeze(origin)
        },
      },
      session: async () => session.open(target()),
      release: session.release,
      lease: turnWith(async () => session.open(target())),
      lend,
      choosing: firstChoice.isOpen,
      auto: () => shell.life.facts.packaged && !severalAccounts() && !ownHome.active(),
      gone,
      ...thisComputer,
      installation: movedAs,
      settled: () => endWelcome(local),
      inTeams() {
        const teams = moveTeams(account.client()?.state())
        return readMoves(file('team-moves.json').read()).filter(
          ({ teamDone, team }) => teamDone && teams.some(({ id }) => id === team.id),
        )
      },
      goesOn: (id) =>
        readMoves(file('team-moves.json').read()).some(
          ({ bot, phase, stopped }) => bot.id === id && !(phase === 'copy' && stopped),
        ),
      written: path('written-at-home'),
      reportMove: () => tellOfMove('reportMove'),
      reportKept: () => tellOfMove('reportKept'),
      ...homecoming,
    },
    onChange() {
      pages.tell()
      status.changed()
      mirror.moveChanged()
    },
    log,
    t,
  })
  async function tellOfMove(report: 'reportMove' | 'reportKept') {
    const installation = await movedAs()
    return installation !== null && ((await account.client()?.[report]({ installation })) ?? false)
  }

  const status = createMoveStatusSender({
    status: () =>
      moveStatus({
        journal: home.journal(),
        state: account.client()?.state(),
        kept: home.keeps(),
        facts: home.facts(),
        now: Date.now(),
        version: needs.version,
      }),
    signIn() {
      const state = account.client()?.state()
      // One that the service ended only gets refusals.
      return state?.status === 'reauth-required' ? undefined : state?.deviceId
    },
    send: async (report) => (await account.client()?.reportMoveStatus(report)) ?? false,
    log,
  })

  const mirror = wireHomeMirror({
    home,
    send,
    local,
    session: mirrorSession,
    beside,
    ended,
    account,
    cloud: cloudNow,
    target: myCloud,
    shared: severalAccounts,
    waiting: given.waitingAccounts,
    toServer: ownHome.active,
    livesAt: given.livesAt,
    ownCopy: needs.ownCopy,
    ...thisComputer,
    installation: movedAs,
    file,
    folder: sharedNote(given.defaultDir),
    async freeBytes() {
      const { bavail, bsize } = await statfs(given.lease.dir())
      return bavail * bsize
    },
    showingCloud: () => shown() === 'cloud',
    lastInput,
    openLocal: needs.openLocal,
    power: shell.power,
    log,
  })
  const { chosen, ...chosenPages } = wireChosenBots({
    home: {
      ...home,
      keep(on) {
        const turned = home.keep(on)
        void turned.finally(mirror.kick)
        return turned
      },
    },
    table,
    firstChoice,
    cancelSingle: given.cancelSingle,
    isAnothers: mirror.isAnothers,
    journal: file('bot-moves.json'),
    local,
    ownCopy: needs.ownCopy,
    send,
    cloud: cloudNow,
    target: myCloud,
    session: chosenSession,
    turn: turnWith(async () => chosenSession.open(myCloud() ?? target())),
    gone,
    installation: thisComputer.installation,
    lend,
    lending: given.lending(),
    onChange: () => pages.tell(),
    log,
    t,
  })

  return {
    home,
    mirror,
    chosen,
    ...chosenPages,
    pages,
    session: kept,
    /** A bot that lived there lives here again. */
    backFromCloud(move: { readonly bot: { readonly id: string } }) {
      const cloud = cloudOf(move)
      if (cloud) send.cameBack(move.bot.id, cloud)
      chosen.forget(move.bot.id)
    },
    /** For a bot that leaves both sides at once. */
    shared: {
      local,
      isSharing: mirror.isSharing,
      hasShared: mirror.hasShared,
      isAnothers: mirror.isAnothers,
      apart: mirror.apart,
      catchUp: mirror.catchUp,
      bringMade: mirror.bringMade,
      sendWritten: mirror.sendWritten,
      leftMyCloud(botId: string) {
        chosen.forget(botId)
        home.wentOn(botId)
      },
      isGone: (move: object) => isCloudGone(move, cloudNow(), gone),
    },
    lastInput,
    close() {
      chosen.close()
      mirror.close()
      home.close()
      status.close()
    },
  }

  /** One move's turn at My Cloud. It keeps the session that the turn is renewed with. */
  function turnWith(open: () => Promise<unknown>): LeaseUser {
    const turn = lease.user()
    return {
      async take() {
        await open()
        return turn.take()
      },
      release: turn.release,
    }
  }
}
