import * as v from 'valibot'
import { whole } from '../../../cloud/clouds/forms.ts'
import { cleanerInTurns, fittingInTurns, fittingItems, lenient } from '../../../ground/forms.ts'
import { itemKey } from '../kinds.ts'
import type { ChatSides } from '../pass.ts'
import { noAnswerHere } from '../source.ts'

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const threadId = v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/))
const place = whole(0, Number.MAX_SAFE_INTEGER)

/** A conversation as any place lists it. */
export const chatHead = v.pipe(
  v.object({
    bot: lenient(id),
    room: lenient(id),
    threadId,
    /** Its newest row, by its place and id. */
    last: place,
    lastId: v.string(),
    busy: v.fallback(v.optional(v.boolean(), false), false),
  }),
  // A conversation is a bot's or a room's, and never both.
  v.check(({ bot, room }) => (bot === undefined) !== (room === undefined)),
)
const emptyRoom = v.pipe(
  v.object({ room: id, threadId, members: v.pipe(v.array(v.unknown()), v.nonEmpty()) }),
  v.transform(({ room, threadId }) => ({ room, threadId, last: 0, lastId: '', busy: false, isEmpty: true })),
)
const listing = cleanerInTurns(
  v.objectAsync({
    dataDir: v.fallback(v.optional(v.string(), ''), ''),
    /** How the source names its person. */
    owner: lenient(v.pipe(v.string(), v.regex(/^p_[\w-]{22}$/))),
    conversations: v.fallbackAsync(v.optionalAsync(fittingInTurns(chatHead), []), []),
    rooms: fittingItems(emptyRoom),
  }),
)
export type ChatHead = v.InferOutput<typeof chatHead> & { readonly isEmpty?: boolean }

export async function readChats({
  source,
  scoped,
}: Pick<ChatSides, 'scoped'> & { readonly source: Pick<ChatSides['source'], 'json'> }) {
  const read = await listing(await source.json(scoped('/api/cloud-send/chats')))
  if (!read) throw noAnswerHere()
  return read
}

/** The conversations with rows that the Cloud hasn't taken, without those that a bot is answering in just now. */
export async function waitingChats(sides: ChatSides) {
  const { record, botsThere, move } = sides
  const { conversations, rooms, ...about } = await readChats(sides)
  const stays = (bot: string) => {
    const off = record.get('off', itemKey.bot(bot))
    return !botsThere.has(bot) || (move ? off === 'removed' : off !== undefined)
  }
  const waiting = [...conversations, ...rooms].filter(({ bot, threadId, last, lastId }: ChatHead) => {
    const cursor = record.get('chats', threadId)
    if (cursor === 'removed' || (bot !== undefined && stays(bot))) return false
    return cursor?.after !== last || cursor.id !== lastId || (move && record.get('shortChats', threadId))
  })
  const ready: readonly ChatHead[] = waiting.filter(({ busy }) => !busy)
  return { ...about, ready, busy: waiting.length - ready.length }
}

export async function countWaitingChats(sides: ChatSides): Promise<number> {
  const { ready, busy } = await waitingChats(sides)
  return ready.length + busy
}
