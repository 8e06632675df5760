import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../ground/forms.ts'

export const PHASES = ['copy', 'freeze', 'final', 'check', 'switch', 'done'] as const
export type MovePhase = (typeof PHASES)[number]
export const MOVES_MAX = 50

/** How a bot or a team is named in a route. */
export const ID = /^[\w-]{1,128}$/
const id = v.pipe(v.string(), v.regex(ID))
const yes = lenient(v.literal(true))
const text = lenient(v.string())
const time = lenient(v.number())

const record = v.looseObject({
  bot: v.looseObject({ id, name: v.string() }),
  /** Where it goes. */
  team: v.looseObject({ id, name: v.string(), origin: text }),
  phase: v.picklist(PHASES),
  startedAt: time,
  /** What it is called there. */
  name: text,
  /** Names the person beside a bot or file of the same name there. */
  label: text,
  threadId: lenient(v.nullable(v.string())),
  /** The automations that were on when it was held. */
  held: lenient(listOf(v.string(), 10_000)),
  frozenAt: time,
  passes: lenient(v.number()),
  checkedAt: time,
  /** It is switched on there, and never asked for again. */
  teamDone: yes,
  failing: yes,
  /** Not tried again before the person says so. */
  stopped: yes,
  /** The person closed its line. */
  told: yes,
  /** Why it can't go on for some minutes, though nothing failed. */
  waits: text,
  /** It is still held, and is let go of before anything else. */
  thaw: yes,
  retryAt: time,
  tries: lenient(v.number()),
  error: text,
  doneAt: time,
  /** The bots that go together. */
  bots: lenient(listOf(v.looseObject({ id, name: v.string() }), 10_000)),
})

/** One bot on its way, or several that go together under the first one's name. Fields of the mover's own stay as they are. */
export type BotMove = v.InferOutput<typeof record>

const readDocument = cleaner(v.object({ moves: listOf(record, Number.POSITIVE_INFINITY) }))
export const readMoves = (value: unknown): readonly BotMove[] => readDocument(value)?.moves.slice(0, MOVES_MAX) ?? []

/** Whether the place that it leaves may hold the bot. */
export const isHeld = ({ phase, thaw }: Pick<BotMove, 'phase' | 'thaw'>) =>
  thaw === true || (phase !== 'copy' && phase !== 'done')

/** What a page shows of a move. */
export interface MoveLine {
  readonly bot: { readonly id: string; readonly name: string }
  readonly team: { readonly id: string; readonly name: string }
  readonly phase: 'moving' | 'failed' | 'done'
  readonly waits?: string
  /** Why it failed, in one sentence. */
  readonly error?: string
  /** It isn't tried again before the person says so. */
  readonly stopped?: true
  readonly bots?: number
}

/** The latest move that the person hasn't closed. */
export function lineOf(moves: readonly BotMove[]): MoveLine | null {
  const move = moves.findLast(({ told }) => !told)
  if (!move) return null
  const { bot, team, phase, name, failing, waits, error, stopped, bots } = move
  const isFailed = phase !== 'done' && failing
  return {
    bot: { id: bot.id, name: name ?? bot.name },
    team: { id: team.id, name: team.name },
    phase: phase === 'done' ? 'done' : isFailed ? 'failed' : 'moving',
    ...(waits !== undefined && { waits }),
    ...(isFailed && { ...(error !== undefined && { error }), ...(stopped && { stopped }) }),
    ...(bots && { bots: bots.length }),
  }
}

/** Only routines are switched on there: whatever waits for others stays where others know it. */
export const routinesOn = (held: readonly string[] = []) => held.filter((key) => /^routine:[\w-]{1,128}$/.test(key))
