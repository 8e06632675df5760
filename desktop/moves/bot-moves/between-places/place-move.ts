import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import { lenient } from '../../../ground/forms.ts'
import type { PlaceKey } from '../../../places/places-together/listed-bots.ts'
import type { BotMove } from '../move-record.ts'

const key = v.custom<PlaceKey>((value) => /^(computer|cloud|s[0-9a-f]{8})$/.test(String(value)))
const yes = lenient(v.literal(true))
/** The person's own entry for a server: without it, they took the server off the app. */
const savedAs = lenient(v.string())
const names = listOf(v.string(), 20)

const fields = v.object({
  /** Where it goes, and who that place was when the move began. */
  to: v.object({ key, environmentId: v.string(), savedAs, origin: lenient(v.string()) }),
  /** Where it comes from. */
  from: v.object({ id: v.string(), name: v.string(), key, environmentId: v.string(), savedAs }),
  /** What it carries, measured once. */
  sized: lenient(v.object({ bytes: v.number(), files: v.number() })),
  /** The other place may hold a copy or a line for it. */
  there: yes,
  /** The person called it off. */
  cancelled: yes,
  /** It is decided: from here on the move only goes forward. */
  switching: yes,
  /** Why the last try failed, to be said again in whatever language the person reads. */
  code: lenient(v.string()),
  params: lenient(v.record(v.string(), v.string())),
  /** When a hold began that ends by itself: the same hold keeps its time. */
  holdAt: lenient(v.number()),
  /** What was on there and stays off here. */
  offHere: lenient(v.object({ webhooks: names, tools: names })),
  /** The My Clouds that went their own way as it left: a copy there has yet to follow it. */
  absent: lenient(listOf(v.string(), 50)),
  /** That it arrived was told on. */
  reported: yes,
})

/** One bot on its way between this computer and another place of the person's. */
export type PlaceMove = BotMove & v.InferOutput<typeof fields>

/** Nothing for a move that doesn't say where it goes. */
export function readPlaceMove(move: BotMove | undefined): PlaceMove | undefined {
  const own = v.safeParse(fields, move)
  return move && own.success ? { ...move, ...own.output } : undefined
}

export const comesHere = ({ to }: Pick<PlaceMove, 'to'>) => to.key === 'computer'
/** The end that isn't this computer. */
export const farEnd = (move: PlaceMove) => (comesHere(move) ? move.from : { ...move.to, name: move.team.name })
export type FarEnd = ReturnType<typeof farEnd>
/** It only goes forward. */
export const isDecided = ({ switching, teamDone }: PlaceMove) => switching === true || teamDone === true

/** The names in a sentence about a move. */
export const wordsOf = ({ bot, team, from }: Pick<PlaceMove, 'bot' | 'team' | 'from'>) => ({
  bot: bot.name,
  place: team.name,
  from: from.name,
})
/** The same, where the sentence is about the end that isn't this computer. */
export const farWords = (move: PlaceMove) => ({ ...wordsOf(move), place: farEnd(move).name })
