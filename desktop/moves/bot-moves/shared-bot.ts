import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { heldBot } from './held-bot.ts'
import type { MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'

type Held = Pick<MoveSides, 'hold' | 'letGo' | 'leaveLine'>
type Ask = Pick<OwnerSession, 'call'>

/** This computer and My Cloud, as far as they take turns with the same bots. */
export interface Sharing {
  isSharing(): boolean
  /** Settles once both sides know all that was done on either. */
  catchUp(): Promise<void>
}

/**
 * A bot that this computer and My Cloud share leaves both: otherwise it would go on here, or on My Cloud as soon as the
 * app closes.
 */
export function leavesBoth(
  { here, onMyCloud }: { readonly here: Held; readonly onMyCloud: Held },
  sharing: () => Promise<Sharing>,
): Held {
  return {
    async hold() {
      const mine = await here.hold()
      if ('busy' in mine) return mine
      await (await sharing()).catchUp()
      const theirs = await onMyCloud.hold()
      return 'busy' in theirs ? theirs : { held: [...new Set([...mine.held, ...theirs.held])] }
    },
    async letGo() {
      // Where one side says nothing, the other one goes on with the bot.
      const ends = await Promise.allSettled([here.letGo(), onMyCloud.letGo()])
      for (const end of ends) if (end.status === 'rejected') throw end.reason
    },
    async leaveLine() {
      await here.leaveLine()
      await onMyCloud.leaveLine()
    },
  }
}

/**
 * The bot's copy at the side that the move itself has nothing to do with. Nothing is asked of it where there is none, or
 * where each side has long had a bot of its own.
 */
export function sharedCopy(
  move: Pick<BotMove, 'bot' | 'team'>,
  /** Nothing where nobody can have a copy. */
  side: () => Promise<Ask | undefined>,
  sharing: () => Promise<Sharing>,
  { lapses = false } = {},
): Held {
  const { bot, team } = move
  const copy = heldBot(move, async () => (await side()) as Ask, { lapses })

  /** How it stands there, if this move has to do with it. */
  async function stands(): Promise<'works' | 'held' | 'line' | undefined> {
    const { ok, own, status, body } = (await (await side())?.call('GET', `/api/bot-moves/${bot.id}`)) ?? GONE
    if (own && status === 404) return undefined
    if (!ok) throw new Error(`Nobody says whether ${bot.name} is held.`)
    const { movedTo } = Object(body)
    if (!movedTo) return (await sharing()).isSharing() ? 'works' : undefined
    if (movedTo.team?.id !== team.id) return undefined
    return movedTo.state === 'moved' ? 'line' : 'held'
  }
  const isLeft = (now: Awaited<ReturnType<typeof stands>>) => now === undefined || now === 'line'

  return {
    hold: async () => (isLeft(await stands()) ? { held: [] } : copy.hold()),
    async letGo() {
      if (await side()) await copy.letGo()
    },
    async leaveLine() {
      if (isLeft(await stands())) return
      // It may have been let go of since.
      if ('busy' in (await copy.hold())) throw new Error(`${bot.name} is still answering.`)
      await copy.leaveLine()
    },
  }
}

/** The copy at a side that shared the bot with whoever moved it. */
export const copyAt = (side: Ask, move: Pick<BotMove, 'bot' | 'team'>): Held =>
  sharedCopy(
    move,
    async () => side,
    async () => ({ isSharing: () => true, async catchUp() {} }),
  )

/** The bot is back at the side that it left, and so it is at the other one. Answers whether that has a copy. */
export async function freeCopy(
  side: Ask | undefined,
  bot: BotMove['bot'],
  { id, name }: BotMove['team'],
): Promise<boolean> {
  const team = { id, name }
  const { ok, own, status } =
    (await side?.call('POST', `/api/bot-moves/${bot.id}`, { v: 1, state: 'back', team })) ?? GONE
  if (ok || (own && status === 409)) return true
  if (own && status === 404) return false
  throw new Error(`status ${status}`)
}

const GONE = { ok: false, own: true, status: 404, body: null }
