import * as v from 'valibot'
import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { OneHomeCloud } from '../one-home/needs.ts'
import type { BotMove } from './move-record.ts'

/** Whose bots a move carries, and which My Cloud it has to do with. After another sign-in, it would meet somebody else's. */
const whose = v.object({
  account: v.string(),
  cloud: v.object({ origin: v.string(), id: lenient(v.string()) }),
})
export type WhoseCloud = v.InferOutput<typeof whose>
const readWhose = cleaner(whose)

/** Where that Cloud answered when the move began. */
export const cloudOf = (move: object) => readWhose(move)?.cloud.origin

/** Whether the account in use and its My Cloud, whatever its address is now, are those that the move began with. */
export function isForCloud(
  move: object,
  account: string | undefined,
  cloud: Parameters<typeof sameCloud>[1] | undefined,
): boolean {
  const its = readWhose(move)
  return its !== undefined && cloud !== undefined && its.account === account && sameCloud(its.cloud, cloud)
}

/** Whether the Cloud that a move has to do with is gone for good, by the service's own word to its account. */
export async function isCloudGone(
  move: object,
  mine: OneHomeCloud | null,
  gone: (origin: string) => Promise<unknown>,
): Promise<boolean> {
  const its = readWhose(move)
  if (!its || !mine?.verified || its.account !== mine.account) return false
  return sameCloud(its.cloud, mine) ? mine.ended : (await gone(its.cloud.origin)) !== null
}

/** Moves whose Cloud will never answer again, as of the last look. */
export function createLostMoves(moves: () => readonly BotMove[], isGone: (move: BotMove) => Promise<boolean>) {
  const lost = new Set<string>()
  function read() {
    try {
      return moves()
    } catch {
      return [] // The engine waits until it can.
    }
  }
  return {
    has: ({ bot }: Pick<BotMove, 'bot'>) => lost.has(bot.id),
    async look() {
      for (const move of read()) {
        if (move.phase !== 'done' && (await isGone(move))) lost.add(move.bot.id)
        else lost.delete(move.bot.id)
      }
    },
  }
}
