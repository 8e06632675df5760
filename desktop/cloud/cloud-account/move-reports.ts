import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { AccountCore } from './account-core.ts'
import { type CloudRequest, CloudRequestFailure } from './service-requests.ts'

interface Installation {
  /** This computer, as the service knows it. */
  readonly installation: string
}

const whereabouts = v.picklist(['deleted', 'ended', 'live', 'unknown'])
/** What became of a Cloud that bots once moved to. */
export type MovedTo = v.InferOutput<typeof whereabouts>
const movedToForm = v.object({ cloudContractVersion: v.literal(1), state: whereabouts })

/** The service's own word that it doesn't know the question yet. A page from in between says nothing. */
const notYet = (error: unknown) => error instanceof CloudRequestFailure && error.status === 404 && !error.opaque

/**
 * Tells the service where this computer's move to My Cloud stands. Each answers whether the service took the report, and
 * fails when that can't be known: report again later.
 */
export function createMoveReports(core: AccountCore) {
  const report =
    <Told extends object>(route: string, more?: CloudRequest) =>
    async (told: Told): Promise<boolean> => {
      const held = core.held()
      if (!held) return false
      try {
        await core.post(held, route, told, more)
        return true
      } catch (error) {
        if (notYet(error)) return false
        throw error
      }
    }

  return {
    /** The move is done: what an ended Cloud holds may come home to this computer. */
    reportMove: report<Installation>('moved'),
    /** The bots stay here after all. */
    reportKept: report<Installation>('kept'),
    reportMoveStatus: report('move-status', { timeoutMs: 15_000 }),
    /** What became of a Cloud of this account's that is no longer My Cloud; nothing while the service can't say. */
    async movedTo(origin: string): Promise<MovedTo | undefined> {
      const held = core.held()
      if (!held || core.published().status !== 'connected') return undefined
      try {
        const answer = await core.post(held, 'moved-to', { origin })
        return core.holds(held) ? cleaner(movedToForm)(answer)?.state : undefined
      } catch (error) {
        if (notYet(error)) return undefined
        throw error
      }
    },
  }
}
