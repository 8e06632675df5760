import * as v from 'valibot'
import { listOf, whole } from '../../../cloud/clouds/forms.ts'
import { cleaner, isRecord, lenient } from '../../../ground/forms.ts'
import { sendAttachments } from '../chat-attachments.ts'
import { type Cursor, createChatBatch } from '../chat-batch.ts'
import type { Pass } from '../pass.ts'
import { type ChatHead, waitingChats } from './waiting-chats.ts'

/** The most that one pass reads of one conversation. */
const PAGES_MAX = 10_000
const START: Cursor = { after: 0, id: '' }

const record = v.custom<object>(isRecord)
/** Some rows of a conversation, as any place hands them over. */
export const readChatPage = cleaner(
  v.object({
    rows: v.array(v.unknown()),
    task: v.fallback(v.nullable(record), null),
    leaf: v.fallback(v.nullable(v.string()), null),
    last: v.fallback(whole(0, Number.MAX_SAFE_INTEGER), 0),
    lastId: v.fallback(v.string(), ''),
    more: lenient(v.boolean()),
    /** The row that came last isn't where it was: the conversation begins anew. */
    restarted: lenient(v.boolean()),
    attachments: v.fallback(listOf(v.string(), Number.POSITIVE_INFINITY), []),
    roomInfo: lenient(record),
  }),
)

/** Takes the conversations across, row by row: each goes on after the newest row that the Cloud took. */
export async function sendChats(pass: Pass) {
  const { source, record, move, team, isBrief } = pass
  const { ready, busy, dataDir, owner } = await waitingChats(pass)
  const taken: NonNullable<typeof pass.result.chats> = { conversations: 0, messages: 0, left: busy }
  pass.result.chats = taken
  const missed = move && !isBrief ? [...record.all('missingAttachments').keys()] : []
  const batch = createChatBatch(pass, { about: { dataDir, ...(team && owner && { owner }) }, taken })

  if (ready.length) pass.progress(0, ready.length)
  else pass.progress()
  for (const [at, head] of ready.entries()) {
    await readOut(head)
    pass.progress(at + 1, ready.length)
  }
  await batch.flush()
  await sendAttachments(pass, missed)

  async function readOut({ threadId, bot, room, isEmpty }: ChatHead) {
    // A check missed rows of it: from all of them, the Cloud takes what it lacks.
    const isShort = move && record.get('shortChats', threadId) === true
    const cursor = record.get('chats', threadId)
    let from = isShort || !cursor || cursor === 'removed' ? START : cursor
    for (let pages = 0; pages < PAGES_MAX; pages += 1) {
      const route = `/api/cloud-send/chats/rows?thread=${threadId}&after=${from.after}&id=${encodeURIComponent(from.id)}`
      const page = readChatPage(await source.json(route))
      if (!page) return
      const { rows, task, leaf, last, lastId, roomInfo, attachments } = page
      if (page.restarted) record.put('chats', threadId, undefined)

      from = { after: last, id: lastId }
      if (rows.length || (isEmpty && !lastId && roomInfo)) {
        const size = Buffer.byteLength(JSON.stringify(rows))
        await batch.makeRoom(size)
        if (batch.isHeld(threadId)) return
        const owner = room ? { room, roomInfo } : { bot }
        const sent = isShort || record.get('chats', threadId) !== undefined
        batch.add({ ...owner, threadId, task, rows, leaf, sent }, size, { attachments, reaches: from })
      } else if (lastId) {
        batch.reach(threadId, from)
      }
      if (!page.more || !lastId) {
        batch.finish(threadId)
        return
      }
    }
  }
}
