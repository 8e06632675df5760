import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import type { CloudAnswer, OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { sentence } from '../../cloud-send/outcome.ts'
import { readCloudBots } from '../cloud-bots.ts'
import { isCarriedAutomation } from './bot-only.ts'
import { comesHere, type PlaceMove } from './place-move.ts'

/**
 * The four writes that take a bot from one place to the other: which end each is for, what it is called there, where My
 * Cloud has an older name for it, and the write that must stand before it.
 */
const WRITES = {
  await: { at: 'to', word: 'place-returning', atCloud: 'returning' },
  hold: { at: 'from', word: 'place-moving', atCloud: 'moving' },
  begin: { at: 'to', word: 'place-arrived', atCloud: 'arrived', after: 'await' },
  line: { at: 'from', word: 'place-moved', atCloud: 'moved', after: 'hold' },
} as const
type Write = keyof typeof WRITES
/** The two that switch the ends over. */
type Switch = 'begin' | 'line'
export type End = 'from' | 'to'

/**
 * The order of them. A place that a bot leaves for this computer lets go by itself, since this one may fall asleep half-way;
 * so that place switches first, and refuses when it has let go.
 */
const ORDERS: Readonly<
  Record<'away' | 'here', { readonly writes: readonly ['await', 'hold', Switch, Switch]; readonly lapses: boolean }>
> = {
  away: { writes: ['await', 'hold', 'begin', 'line'], lapses: false },
  here: { writes: ['await', 'hold', 'line', 'begin'], lapses: true },
}
export const orderOf = (move: PlaceMove) => {
  const { writes, lapses } = ORDERS[comesHere(move) ? 'here' : 'away']
  const [, , first, second] = writes
  return { first, second, lapses }
}

const said = v.object({
  error: lenient(v.string()),
  busy: lenient(v.string()),
  shared: lenient(v.literal(true)),
  /** False where what the move had there isn't held for it any more. */
  held: lenient(v.literal(false)),
  movedTo: lenient(
    v.object({
      state: lenient(v.string()),
      team: lenient(v.object({ id: v.string() })),
      held: lenient(listOf(v.string(), 10_000)),
      at: lenient(v.number()),
      back: lenient(v.literal(true)),
    }),
  ),
  arrived: lenient(v.object({ offHere: lenient(v.looseObject({})) })),
})
const readSaid = cleaner(said)
export interface Said extends v.InferOutput<typeof said>, Pick<CloudAnswer, 'ok' | 'status' | 'own'> {}

/** What a place says of the bot, and what it is told of its move. */
export function createBothEnds(
  move: PlaceMove,
  {
    session,
    held,
  }: {
    readonly session: (end: End) => Promise<Pick<OwnerSession, 'call'>>
    /** The automations that were on as the bot was held, later in this very run. */
    readonly held?: () => readonly string[] | undefined
  },
) {
  const { bot, team, from, to } = move
  const route = `/api/bot-moves/${bot.id}`
  /** As the other end is named there. */
  const others = { from: { id: team.id, name: team.name }, to: { id: from.id, name: from.name } }
  const keys = { from: from.key, to: to.key }

  const isDeleted = async (end: End) => isDeletedAt(await session(end), bot.id)

  const ends = {
    async read(end: End): Promise<Said> {
      return answerOf(await (await session(end)).call('GET', route))
    },
    async write(write: Write): Promise<Said> {
      const { at, word, atCloud } = WRITES[write]
      const body = {
        v: 1,
        state: keys[at] === 'cloud' ? atCloud : word,
        team: others[at],
        ...(write === 'hold' && orderOf(move).lapses && { lapse: true }),
        ...(write === 'begin' && { on: (held?.() ?? []).filter(isCarriedAutomation) }),
      }
      const said = answerOf(await (await session(at)).call('POST', route, body))
      return isNobody(said) && (await isDeleted(at)) ? { ...said, held: false } : said
    },
    /** Whether others can sign in there: a place that knows single bots then says so, and begins nothing. */
    async isShared(end: End): Promise<boolean> {
      const body = { v: 1, state: WRITES.await.word, team: others[end] }
      return answerOf(await (await session(end)).call('POST', route, body)).shared === true
    },
    /** One of the last two. Where somebody else's "done" counted, the bot would live nowhere, or at both ends. */
    async switch(write: Switch): Promise<Said> {
      const answer = await ends.write(write)
      if (!answer.ok) return answer
      const { movedTo } = await ends.read(WRITES[write].at)
      if (movedTo?.state === 'moving') throw new Error('No answer.')
      return answer
    },
    /** Whether one of the last two has taken, though its answer never came. */
    async hasTaken(write: Switch): Promise<boolean> {
      const said = await ends.read(WRITES[write].at)
      const { ok, movedTo } = said
      if (write === 'begin') return ok && !movedTo
      if (isNobody(said)) return isDeleted(WRITES[write].at)
      return ok && movedTo?.state === 'moved' && movedTo.team?.id === team.id
    },
    /** The end that is left. The bot lives at the other one by now, or nowhere until this takes. */
    async complete(write: Switch): Promise<Said> {
      const answer = await ends.switch(write)
      if (answer.ok || (answer.held === false && (await ends.hasTaken(write)))) return answer
      if (answer.held !== false) throw refused(answer)
      // Once more, with what has to stand before it.
      await ends.write(WRITES[write].after)
      const again = await ends.switch(write)
      if (!again.ok) throw refused(again)
      return again
    },
  }
  return ends
}
export type BothEnds = ReturnType<typeof createBothEnds>

const answerOf = ({ ok, status, own, body }: CloudAnswer): Said => ({ ...readSaid(body), ok, status, own }) as Said

/** Whoever stands in front of a place may know nothing of its routes, but can't list its bots. */
export async function isDeletedAt({ call }: Pick<OwnerSession, 'call'>, bot: string): Promise<boolean> {
  const { ok, body } = await call('GET', '/api/bots?messages=0')
  return ok && Array.isArray(Object(body).bots) && !readCloudBots(body).some(({ id }) => id === bot)
}

/** There is no such bot there. */
export const isNobody = ({ own, status }: Pick<Said, 'own' | 'status'>) => own && status === 404

/** A place's refusal in its own words. */
export const refused = ({ error, status }: Said, fallback = 'No answer.') =>
  Object.assign(new Error(sentence(error) ?? fallback), { status })
