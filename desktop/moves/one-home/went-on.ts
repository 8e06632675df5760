import { copyAt } from '../bot-moves/shared-bot.ts'
import type { Move } from './move.ts'

/**
 * What was here when all bots moved includes those that have gone on into teams since. They would do here all that they do
 * there, and so only their lines stay.
 */
export async function leaveWhoWentOn({ needs, journal }: Pick<Move, 'needs' | 'journal'>) {
  const { wentOn = [] } = journal.read() ?? {}
  if (!wentOn.length) return
  for (const move of needs.inTeams?.() ?? [])
    if (wentOn.includes(move.bot.id)) await copyAt(needs.local, move).leaveLine()
}

/** The same at My Cloud, which may have been put back to a day before they left it. */
export async function leaveTheirCloud({ needs }: Pick<Move, 'needs'>) {
  const gone = needs.inTeams?.() ?? []
  if (!gone.length) return
  const session = await needs.session()
  try {
    for (const move of gone) await copyAt(session, move).leaveLine()
  } finally {
    await session.close()
  }
}
