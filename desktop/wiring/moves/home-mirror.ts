import type { Power } from '../../../platform/power.ts'
import type { WaitingAccount } from '../../cloud/accounts/account-circles.ts'
import { dayClock, realClock, startWatch, wait } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { readPlaceMove } from '../../moves/bot-moves/between-places/place-move.ts'
import { readMoves } from '../../moves/bot-moves/move-record.ts'
import { moveTeams } from '../../moves/bot-moves/move-teams.ts'
import type { CloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { withRoom } from '../../moves/home-mirror/answers.ts'
import { createHomeMirror } from '../../moves/home-mirror/home-mirror.ts'
import { openMirrorState } from '../../moves/home-mirror/mirror-state.ts'
import type { HomeMirrorNeeds } from '../../moves/home-mirror/needs.ts'
import { createShowHere } from '../../moves/home-mirror/show-here.ts'
import { mirrorsHere } from '../../moves/home-mirror/who-mirrors.ts'
import { awayIn } from '../../moves/one-home/journal.ts'
import type { HomeHere, OneHomeCloud, ThisComputer } from '../../moves/one-home/needs.ts'
import type { OneHome } from '../../moves/one-home/one-home.ts'
import { computerName } from '../../moves/one-home/this-computer.ts'
import type { Account } from '../account.ts'

/** A quit waits so long for this computer's bots to stop, and for My Cloud to hear of it. */
const REST_MS = 1_000
const LET_GO_MS = 3_000

/** This computer and My Cloud share the person's bots. */
export function wireHomeMirror({
  home,
  send,
  local,
  ended,
  account,
  cloud,
  shared,
  waiting,
  toServer,
  livesAt,
  ownCopy,
  installation,
  me,
  file,
  folder,
  freeBytes,
  showingCloud,
  lastInput,
  openLocal,
  power,
  log,
}: {
  readonly home: OneHome
  readonly send: CloudSend
  readonly local: HomeHere
  readonly ended: HomeMirrorNeeds['ended']
  readonly account: Account
  readonly cloud: () => OneHomeCloud | null
  /** Another account waits on this computer. */
  readonly shared: () => boolean
  /** Those that do, with their places. */
  readonly waiting: () => readonly WaitingAccount[]
  /** All bots go to a server of the person's own, or live there. */
  readonly toServer: () => boolean
  readonly livesAt: HomeMirrorNeeds['livesAt']
  readonly ownCopy: () => boolean
  readonly installation: () => Promise<string | null>
  readonly me: () => Promise<ThisComputer | null>
  readonly file: (name: string) => JsonFile
  /** In the bots' folder. */
  readonly folder: JsonFile
  /** On the disk that this computer's server writes to. */
  readonly freeBytes: () => Promise<number>
  readonly showingCloud: () => boolean
  /** When the person last typed or clicked in the window. */
  readonly lastInput: () => number
  readonly openLocal: () => void
  readonly power: Power
  readonly log: Log
}) {
  const [chosen, single] = [file('bot-moves.json'), file('place-moves.json')]
  const state = openMirrorState({ file: file('home-mirror.json'), folder })
  const { sessions } = account
  const areStrangers = () => state.areStrangers(cloud()?.account)
  const mirror = createHomeMirror({
    active: ({ on, known }) =>
      mirrorsHere({
        signedOut: isSignedOut(account),
        cloud: cloud(),
        journal: home.journal(),
        keeps: home.keeps(),
        mirrors: on,
        mirrored: known || state.areOf(cloud()?.account),
        ownCopy: ownCopy(),
        origin: sessions.myCloud()?.origin ?? null,
        chosen: toServer() || readMoves(chosen.read()).length > 0,
        shared: shared() || state.knowsOther(cloud()?.account),
        strangers: areStrangers(),
      }),
    cloud() {
      const mine = cloud()
      return mine?.origin ? { ...mine, origin: mine.origin } : undefined
    },
    inUse: cloud,
    askService: async () => account.client()?.refresh(),
    async session() {
      const mine = sessions.myCloud()
      if (!mine) throw new Error('This computer has no My Cloud yet.')
      return sessions.at(mine, 'mirror')
    },
    lastSession: (origin) => sessions.giveAway(origin, 'mirror'),
    // What the bots do where they live goes on there, whatever stands in the copy here.
    beside(origin) {
      const other = awayIn(home.journal()) ? undefined : sessions.otherCloud(origin)
      return other && (() => sessions.at(other, 'mirror'))
    },
    // Where the bots lived there, all of it comes home.
    ended: async (origin) => ((home.journal()?.phase ?? 'back') === 'back' ? ended(origin) : 'starting'),
    local: withRoom(local, freeBytes),
    frozen: local.frozen,
    installation,
    me,
    computer: () => computerName(local),
    send,
    state,
    inTeam: (id) => moveTeams(account.client()?.state()).some((team) => team.id === id),
    livesAt,
    moving() {
      const moves = readMoves(single.read()).flatMap((move) => readPlaceMove(move) ?? [])
      // My Cloud hears last that one has arrived.
      return new Set(moves.filter(({ phase, reported }) => phase !== 'done' || !reported).map(({ bot }) => bot.id))
    },
    comingHome: () => home.journal()?.phase === 'keeping',
    everything: () => home.journal()?.sole === true,
    rejoin: home.rejoin,
    joined: home.joined,
    startAfresh: () => void home.keep(false).catch((error) => log(`home mirror: ${reasonOf(error)}`)),
    running() {
      if (!watchesSleep) {
        watchesSleep = true
        power.beforeSleep('your bots go on working on My Cloud', mirror.sleep)
        power.on('resume', () => void mirror.wake())
      }
      showHere()
    },
    clock: realClock,
    startWatch,
    log,
  })
  const showHere = createShowHere({
    isRunning: () => mirror.mode() === 'running',
    showingCloud,
    lastInput,
    openLocal,
    clock: dayClock,
    log,
  })
  let closing: ReturnType<typeof mirror.close> | undefined
  let watchesSleep = false
  const stageNow = () => {
    const { phase, switchBack } = home.journal() ?? {}
    return `${phase} ${switchBack !== undefined}`
  }
  let stage = stageNow()

  return {
    ...mirror,
    areStrangers,
    partFromStranger: state.partFromStranger,
    knowsOther: () => state.knowsOther(cloud()?.account),
    hasShared: () => state.mirrored().known,
    /** The bots here are on the My Cloud of an account that waits. */
    isAnothers: () =>
      state.isAnothers(
        cloud()?.origin ?? undefined,
        waiting().flatMap(({ places }) => places.map(({ origin }) => origin)),
      ),
    apart: () => state.others((mirror.isSharing() && cloud()?.origin) || undefined),
    /** The move of all bots may have got somewhere. They run nowhere until the next look at whose turn it is. */
    moveChanged() {
      const { cloud } = home.journal() ?? {}
      // Copies are there from its first pass on. Called off, it leaves no other trace of whose the bots are.
      if (cloud) state.know(cloud)
      const before = stage
      stage = stageNow()
      if (stage !== before) void mirror.kick()
    },
    leave: () => mirror.leave().catch((error) => log(`home mirror: ${reasonOf(error)}`)),
    close() {
      closing ??= mirror.close()
    },
    /** Ends this computer's server, and only then My Cloud runs the bots. */
    async end(endServer: () => Promise<unknown>) {
      await Promise.race([closing?.stopped, wait(realClock, REST_MS)])
      await endServer()
      await Promise.race([closing?.letGo(), wait(realClock, LET_GO_MS)])
    },
  }
}

/** For certain: a sign-in that can't be read yet, or is being renewed, hasn't ended. */
function isSignedOut({ isRestored, client }: Account) {
  const { status, message = '' } = client()?.state() ?? {}
  return isRestored() && status === 'signed-out' && !['restoring', 'restore-failed'].includes(message)
}
