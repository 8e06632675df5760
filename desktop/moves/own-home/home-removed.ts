import { reasonOf } from '../../ground/steps.ts'
import type { WaysHome } from '../one-home/move.ts'

const RETRY_MS = 60_000

/**
 * The person took the server that is their bots' home off the list: this computer's copy works again as it was left.
 * The server isn't told, and may go on, so that its automations must not run here as well.
 */
export const cameFromServer =
  ({
    goesOn,
    isReplaced,
  }: {
    readonly goesOn: () => Promise<boolean>
    /** The person went on here, since another server answers in its place. */
    readonly isReplaced: () => boolean
  }): WaysHome['ended'] =>
  async ({ journal, needs, clock, later, log }) => {
    const { offHere = await goesOn(), phone, cloud } = journal.read() ?? {}
    // Kept first: after a restart nobody knows any more what the server said last.
    journal.change({ offHere })
    try {
      // It may be open already, though a full disk kept that out of the journal: what the person switched on since stays on.
      if (await needs.local.frozen()) await needs.local.unfreeze(offHere ? { automations: 'off' } : { moved: true })
    } catch (error) {
      log(`own home: this computer could not go on yet (${reasonOf(error)})`)
      return later(RETRY_MS)
    }
    if (offHere) log('own home: the server that was home may still run its automations, so they are off here')
    // The person is told where the bots go on, or that their home is gone, and so that they do nothing by themselves here.
    const isGone = offHere && isReplaced()
    const elsewhere = offHere && !isGone && cloud?.name !== undefined ? { name: cloud.name } : undefined
    const gone = isGone ? ('deleted' as const) : undefined
    const over = { lost: true, endedAt: clock.now(), told: undefined, retryAt: undefined } as const
    journal.change({ ...over, phase: 'back', elsewhere, gone })
    if (phone) await needs.phone?.start().catch(() => {})
    needs.openLocal()
  }
