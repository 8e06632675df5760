import * as v from 'valibot'
import { whole } from '../../cloud/clouds/forms.ts'
import { cleaner } from '../../ground/forms.ts'
import { sendAttachments } from './chat-attachments.ts'
import { refusedError } from './outcome.ts'
import type { Pass } from './pass.ts'
import type { ChatCursor } from './send-record.ts'

/** What one request is filled to. */
const BYTES = 4 * 1024 ** 2
const PAGES = 40

const count = v.fallback(v.optional(whole(0, Number.MAX_SAFE_INTEGER), 0), 0)
const threads = v.pipe(
  v.fallback(v.optional(v.array(v.unknown()), []), []),
  v.transform((ids) => new Set(ids)),
)
/** What a place took of conversations. */
export const readTaken = cleaner(
  v.object({ accepted: threads, removed: threads, waiting: threads, conversations: count, messages: count }),
)

export type Cursor = Exclude<ChatCursor, 'removed'>

/** Some rows of one conversation, as the Cloud takes them. */
interface ChatPage {
  readonly threadId: string
  readonly rows: readonly unknown[]
  /** The Cloud took some of the conversation before. */
  readonly sent: boolean
  readonly [field: string]: unknown
}

interface Waiting {
  readonly page: ChatPage
  readonly attachments: readonly string[]
  /** How far the conversation has gone once this is taken. */
  reaches: Cursor
  /** Nothing of it is left after this. */
  isLast?: true
}

/** Gathers pages of several conversations for one request, and remembers what of them the Cloud took. */
export function createChatBatch(
  pass: Pass,
  { about, taken }: { about: object; taken: NonNullable<Pass['result']['chats']> },
) {
  const { session, record } = pass
  const held = new Set<string>()
  let batch: Waiting[] = []
  let bytes = 0
  const newestOf = (threadId: string) => batch.findLast(({ page }) => page.threadId === threadId)

  return {
    /** Whether the Cloud didn't take a page of it: what follows that must wait for another pass. */
    isHeld: (threadId: string) => held.has(threadId),
    /** Sends what is gathered first when this page has no room beside it. One that is bigger than all goes alone. */
    async makeRoom(size: number) {
      if (bytes + size > BYTES || batch.length >= PAGES) await flush()
    },
    add(page: ChatPage, size: number, { attachments, reaches }: Pick<Waiting, 'attachments' | 'reaches'>) {
      batch.push({ page, attachments, reaches })
      bytes += size
    },
    /** Nothing is left to send before this. Rows that still wait here have to arrive first. */
    reach(threadId: string, cursor: Cursor) {
      const waiting = newestOf(threadId)
      if (waiting) waiting.reaches = cursor
      else record.put('chats', threadId, cursor)
    },
    /** All of it was read. */
    finish(threadId: string) {
      const waiting = newestOf(threadId)
      if (waiting) waiting.isLast = true
      else record.put('shortChats', threadId, undefined)
    },
    flush,
  }

  async function flush() {
    if (!batch.length) return
    const going = batch
    batch = []
    bytes = 0
    await sendAttachments(pass, [...new Set(going.flatMap(({ attachments }) => attachments))])
    const conversations = going.map(({ page }) => page)
    const answer = await session.call('POST', '/api/cloud-send/chats', { v: 1, ...about, conversations })
    const said = readTaken(answer.body)
    if (!answer.ok || !said) throw refusedError('refused', answer, 'My Cloud could not add the chats.')

    for (const { page, reaches, isLast } of going) {
      const { threadId, sent } = page
      if (said.accepted.has(threadId)) {
        record.put('chats', threadId, reaches)
        if (isLast) record.put('shortChats', threadId, undefined)
        continue
      }
      if (said.removed.has(threadId) && sent) record.put('chats', threadId, 'removed')
      else if (!held.has(threadId)) taken.left += 1
      if (said.waiting.has(threadId)) taken.waits = true
      held.add(threadId)
    }
    taken.conversations += said.conversations
    taken.messages += said.messages
  }
}
