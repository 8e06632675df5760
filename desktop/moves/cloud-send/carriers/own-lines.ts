import { refusedError } from '../outcome.ts'
import type { Pass } from '../pass.ts'
import { rowIds } from '../row-ids.ts'
import { readChats } from './waiting-chats.ts'

const IDS_AT_ONCE = 10_000
const PIECES_AT_ONCE = 200

/**
 * Tells the Cloud which rows it may hold from before the move, so that it knows the person's own lines there and the
 * answers to them. Rows that the move sends later are known as the person's from the start.
 */
export async function stampOwnLines(pass: Pass) {
  const { source, session, record, botsThere } = pass
  const { conversations } = await readChats(pass)
  let pieces: { threadId: string; ids: readonly string[] }[] = []
  let complete: string[] = []
  let count = 0

  for (const { threadId, bot } of conversations) {
    const isThere = (bot === undefined || botsThere.has(bot)) && record.get('chats', threadId) !== 'removed'
    if (!isThere || record.get('stamped', threadId)) continue
    for await (const { ids, more } of rowIds(source, threadId)) {
      if (count + ids.length > IDS_AT_ONCE || pieces.length >= PIECES_AT_ONCE) await flush()
      pieces.push({ threadId, ids })
      count += ids.length
      if (!more) complete.push(threadId)
    }
  }
  await flush()

  async function flush() {
    if (!pieces.length) return
    const answer = await session.call('POST', '/api/cloud-send/chats/owner', { v: 1, conversations: pieces })
    if (!answer.ok) throw refusedError('refused', answer, "My Cloud could not keep the chats' lines as yours.")
    record.atOnce(() => {
      for (const threadId of complete) record.put('stamped', threadId, true)
    })
    pieces = []
    complete = []
    count = 0
  }
}
