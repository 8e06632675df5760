import { statfs } from 'node:fs/promises'
import type { WaitingAccount } from '../../cloud/accounts/account-circles.ts'
import { cloudOf, isCloudGone } from '../../moves/bot-moves/whose-cloud.ts'
import type { MoveLine } from '../../moves/cloud-send/send-pages.ts'
import { createFirstChoice } from '../../moves/one-home/first-choice.ts'
import { createGoneCheck } from '../../moves/one-home/gone-check.ts'
import { createMoveLease } from '../../moves/one-home/move-lease.ts'
import { oneHomeCloud } from '../../moves/one-home/one-home-cloud.ts'
import { computerName, createThisComputer } from '../../moves/one-home/this-computer.ts'
import { wireAllToMyCloud } from './all-to-my-cloud.ts'
import { wireChosenBots } from './chosen-bots.ts'
import { copiedHere, sharedNote } from './folder-notes.ts'
import { wireHomeMirror } from './home-mirror.ts'
import { type LeavingHomeNeeds, openLeavingHome } from './leaving-home.ts'
import type { LentComputer } from './lent-computer.ts'
import { openMoveTable } from './move-table.ts'
import type { OwnHomeWiring } from './own-home.ts'
import { wireSending } from './sending.ts'

export interface MovesNeeds extends LeavingHomeNeeds {
  readonly lending: () => LentComputer
  /** Nobody knows whose this computer's bots are. */
  readonly severalAccounts: () => boolean
  readonly waitingAccounts: () => readonly WaitingAccount[]
  /** All bots go to a server of the person's own instead, or live there. */
  readonly ownHome: Pick<OwnHomeWiring, 'active' | 'line' | 'callOff'>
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
  const { shell, account, severalAccounts, ownHome, t, log } = given
  const { sessions } = account
  const lend = (folders: readonly string[]) => given.lending().lendProjects(folders)
  const here = openLeavingHome(given)
  const { file, needs } = here
  const { local, ownCopy, lastInput } = needs
  const thisComputer = createThisComputer({ local, copy: () => copiedHere(given.defaultDir) })
  const cloudNow = () => oneHomeCloud(account.client()?.state())
  const table = openMoveTable(given)
  const firstChoice = createFirstChoice({ file: file('one-home-choice.json'), local })
  const gone = createGoneCheck({
    ask: async (origin) => account.client()?.movedTo(origin),
    account: () => account.client()?.state().account?.id,
  })
  /** This computer's turn to move bots to My Cloud. */
  const lease = createMoveLease({
    async session() {
      const mine = sessions.myCloud()
      if (!mine) throw new Error('This computer has no My Cloud yet.')
      return sessions.at(mine, 'move')
    },
    holder: async () => (await thisComputer.me())?.holder ?? null,
    label: () => computerName(local),
    log,
  })

  const { send, pages, shown } = wireSending({
    ...given,
    ...here,
    lines: { move: lastMove, teamMove: given.teamMove, botMove: () => chosen },
  })
  /** How an earlier one ended is no news any more, also if nobody has closed what is said of it. */
  function lastMove() {
    const toServer = ownHome.line()
    if (!toServer) return home
    const before = home.journal()
    const isLast = before !== null && (toServer.journal()?.startedAt ?? 0) > (before.startedAt ?? 0)
    return isLast || !home.view() ? toServer : home
  }

  const { home, ...all } = wireAllToMyCloud({
    ...given,
    ...here,
    ...{ thisComputer, cloudNow, send, table, firstChoice, gone, lend },
    turn: lease.user(),
    changed() {
      pages.tell()
      mirror.moveChanged()
    },
  })
  const mirror = wireHomeMirror({
    ...thisComputer,
    ...{ home, send, local, account, file, log, ownCopy },
    installation: all.installation,
    ended: all.ended,
    cloud: cloudNow,
    shared: severalAccounts,
    waiting: given.waitingAccounts,
    toServer: ownHome.active,
    livesAt: given.livesAt,
    folder: sharedNote(given.defaultDir),
    async freeBytes() {
      const { bavail, bsize } = await statfs(given.lease.dir())
      return bavail * bsize
    },
    showingCloud: () => shown() === 'cloud',
    lastInput,
    openLocal: needs.openLocal,
    power: shell.power,
  })
  const { chosen, ...chosenPages } = wireChosenBots({
    ...{ table, firstChoice, local, ownCopy, send, gone, t, log },
    cancelSingle: given.cancelSingle,
    callOffServer: ownHome.callOff,
    home: {
      ...home,
      keep(on) {
        const turned = home.keep(on)
        void turned.finally(mirror.kick)
        return turned
      },
    },
    isAnothers: mirror.isAnothers,
    journal: file('bot-moves.json'),
    cloud: cloudNow,
    target: sessions.myCloud,
    sessionAt: (cloud) => sessions.at(cloud, 'move'),
    turn: lease.user(),
    installation: thisComputer.installation,
    lend,
    lending: given.lending(),
    onChange: () => pages.tell(),
  })

  return {
    home,
    mirror,
    chosen,
    ...chosenPages,
    pages,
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
    close() {
      chosen.close()
      mirror.close()
      all.close()
    },
  }
}
