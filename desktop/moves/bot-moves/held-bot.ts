import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'
import { refusal } from './refusal.ts'

const said = cleaner(
  v.object({
    busy: lenient(v.string()),
    movedTo: lenient(v.object({ held: lenient(listOf(v.string(), 10_000)) })),
  }),
)

/** The bot at the place that it leaves: held while it goes, then a line that leads to where it lives. */
export function heldBot(
  { bot, team }: Pick<BotMove, 'bot' | 'team'>,
  session: () => Promise<Pick<OwnerSession, 'call'>>,
  {
    lapses = false,
    cloud,
  }: {
    /** Whether it goes on by itself unless this is asked again. */
    readonly lapses?: boolean
    /** The address of the Cloud that its line leads to. */
    readonly cloud?: string | undefined
  } = {},
): Pick<MoveSides, 'hold' | 'letGo' | 'leaveLine'> {
  const ask = async (method: string, state?: 'moving' | 'moved') =>
    (await session()).call(
      method,
      `/api/bot-moves/${bot.id}`,
      state && {
        v: 1,
        state,
        team: { id: team.id, name: team.name },
        ...(cloud !== undefined && state === 'moved' && { cloud }),
        ...(lapses && state === 'moving' && { lapse: true }),
      },
    )

  /** Another computer of the person's may hold it, for a way of its own. */
  async function isOurs() {
    const answer = await ask('GET')
    if (answer.own && answer.status === 404) return false
    if (!answer.ok) throw refusal(answer, `status ${answer.status}`)
    const { movedTo } = Object(answer.body)
    return movedTo?.state === 'moving' && movedTo.team?.id === team.id
  }

  return {
    async hold() {
      const answer = await ask('POST', 'moving')
      const { busy, movedTo } = said(answer.body) ?? {}
      if (answer.status === 409 && busy !== undefined) return { busy }
      if (!answer.ok || !movedTo) throw refusal(answer, 'My Cloud could not hold the bot.')
      return { held: movedTo.held ?? [] }
    },
    async letGo() {
      if (!(await isOurs())) return
      const answer = await ask('DELETE')
      // A bot that was deleted there is held by nobody.
      const isDeleted = answer.own && answer.status === 404
      if (!answer.ok && !isDeleted) throw refusal(answer, `status ${answer.status}`)
    },
    async leaveLine() {
      const answer = await ask('POST', 'moved')
      if (!answer.ok) throw refusal(answer, "My Cloud did not keep the bot's line.")
    },
  }
}
