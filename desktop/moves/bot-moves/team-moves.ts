import type { CloudAccountClient } from '../../cloud/cloud-account/cloud-account.ts'
import { myCloudOf } from '../../cloud/clouds/cloud-places.ts'
import type { CloudTarget, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { Clock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import type { SendRecords } from '../cloud-send/send-records.ts'
import { intoTeam, left, type SharedHere } from './into-team.ts'
import { createMoveEngine, type MoveEngineNeeds, type Verdict } from './move-engine.ts'
import type { BotMove } from './move-record.ts'
import { goOn } from './move-table.ts'
import { hasLeftTeam, type MoveTeam } from './move-teams.ts'
import { createLostMoves, isForCloud, type WhoseCloud } from './whose-cloud.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]

export interface TeamMovesNeeds extends Pick<MoveEngineNeeds, 'elsewhere' | 'onChange'> {
  readonly journal: JsonFile
  /** What a send remembers of each team's Cloud. */
  readonly records: SendRecords
  readonly account: () => Pick<CloudAccountClient, 'state'> | undefined
  /** Nothing while there is none. */
  readonly myCloud: () => CloudTarget | undefined
  readonly teamCloud: (team: { readonly id: string; readonly origin: string }) => CloudTarget
  /** Signed in at either, for as long as bots move. */
  readonly sessionAt: (cloud: CloudTarget) => Promise<OwnerSession>
  readonly shared: () => Promise<SharedHere>
  /** An account's bots are still on their way to My Cloud: none goes on from there before it is there whole. */
  readonly isArriving?: (account: string | undefined) => boolean
  /** The Cloud that a bot leaves is gone for good. */
  readonly isGone: (move: object) => Promise<boolean>
  /** Without the window's cookies. */
  readonly fetch: Fetch
  readonly clock?: Clock
  /** The time of day. */
  readonly now?: () => number
  readonly log: Log
}

/** Takes bots of the person's from My Cloud into their teams, one at a time. */
export function createTeamMoves({ account, myCloud, journal, records, onChange, elsewhere, ...needs }: TeamMovesNeeds) {
  const engine = createMoveEngine({
    ...needs,
    journal,
    called: 'team move',
    verdict,
    ...(elsewhere && { elsewhere }),
    sides: (move) =>
      intoTeam(move, {
        ...needs,
        account,
        records,
        isLost: () => lost.has(move),
        async source() {
          const target = isOthers(move) ? undefined : myCloud()
          if (!target) throw new Error('This app has no My Cloud to move from.')
          return needs.sessionAt(target)
        },
      }),
    ...(onChange && { onChange }),
  })

  const lost = createLostMoves(engine.moves, needs.isGone)

  /** Somebody else has signed in while it runs: My Cloud is theirs now. */
  function isOthers(move: BotMove): boolean {
    const id = account()?.state().account?.id
    return id !== undefined && move.account !== id
  }

  /** What it holds is nobody's to let go of, and keeps nobody in their account. */
  const hasEnded = () => account()?.state().machine?.hold !== undefined

  function isForAccount(move: BotMove) {
    const state = account()?.state()
    return state !== undefined && isForCloud(move, state.account?.id, myCloudOf(state))
  }

  /** Only the service's own word that the person has left the team stops a move; until it says anything, it waits. */
  function verdict(move: BotMove): Verdict {
    const state = account()?.state()
    // A bot that the team has by then is all that is left of it.
    if (lost.has(move)) return move.phase === 'switch' ? 'go' : { stop: 'My Cloud is gone.' }
    if (!state || !isForAccount(move)) return { wait: HOUR }
    if (hasLeftTeam(state, move.team.id)) return { stop: left(move.team.name) }
    const team = state.teams?.find(({ id }) => id === move.team.id)
    // A bot that is held already is better let go of than kept waiting.
    const mayWait = move.phase === 'copy' && !move.thaw
    const isReady = team?.machine?.status === 'ready' && team.machine.origin && !needs.isArriving?.(state.account?.id)
    return mayWait && !isReady ? { wait: MINUTE } : 'go'
  }

  return {
    ...engine,
    async kick() {
      await lost.look()
      await engine.kick()
    },
    /** Fails at once when the bot can't go. Its way there isn't waited for. */
    start(bot: BotMove['bot'], { id, name, origin }: MoveTeam) {
      const state = account()?.state()
      const mine = state && myCloudOf(state)
      if (!state?.account || !mine?.origin) throw new Error('This app has no My Cloud to move from.')
      const from: WhoseCloud = {
        account: state.account.id,
        cloud: { origin: mine.origin, id: mine.id },
      }
      try {
        void engine.start({ bot, team: { id, name, origin }, ...from })
      } catch (cause) {
        // What a disk says names files of this computer, and a page of somebody's server reads it.
        if (!(cause as NodeJS.ErrnoException).code) throw cause
        throw new Error("This computer couldn't save the move. Try again.", { cause })
      }
      return engine.view()
    },
    /** Whether one of this account's is on its way, or still held. */
    underWay: () =>
      !hasEnded() &&
      goOn(() => engine.moves().filter((move) => isForAccount(move) && (!move.failing || isHolding(move)))),
  }
}
export type TeamMoves = ReturnType<typeof createTeamMoves>

const isHolding = ({ phase, thaw }: BotMove) => thaw || (phase !== 'copy' && phase !== 'done')
