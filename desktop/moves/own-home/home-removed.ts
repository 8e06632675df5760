import { reasonOf } from '../../ground/steps.ts'
import type { WaysHome } from '../one-home/move.ts'

const RETRY_MS = 60_000

/**
 * The person took the server that is their bots' home off the list: this computer's copy works again as it was left.
 * The server isn't told, and may go on, so that its automations must not run here as well.
 */
export const cameFromServer =
  ({ goesOn }: { readonly goesOn: () => Promise<boolean> }): WaysHome['ended'] =>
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
    // The person is told that the bots go on there, and so do nothing by themselves here.
    const elsewhere = offHere && cloud?.name !== undefined ? { name: cloud.name } : undefined
    journal.change({ phase: 'back', lost: true, elsewhere, endedAt: clock.now(), told: undefined, retryAt: undefined })
    if (phone) await needs.phone?.start().catch(() => {})
    needs.openLocal()
  }
