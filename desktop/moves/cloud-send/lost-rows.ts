import * as v from 'valibot'
import type { CloudAnswer } from '../../cloud/sessions/owner-session.ts'
import { cleaner } from '../../ground/forms.ts'

/** So many conversations are looked at in one request. */
const AT_ONCE = 200
/** What a place lacks of the rows that it was asked about. */
export const readMissing = cleaner(
  v.object({ conversations: v.array(v.object({ threadId: v.string(), missing: v.array(v.unknown()) })) }),
)

/**
 * Looks which of these rows a place still has, each by its conversation. They can be gone: the power went before they were on
 * the disk, or the place was put back to an earlier day. `seen` hears of each; it hears no more once the place doesn't say.
 */
export async function lookForRows(
  place: { call(method: string, route: string, body?: unknown): Promise<CloudAnswer> },
  rows: readonly { readonly threadId: string; readonly id: string }[],
  seen: (threadId: string, isLost: boolean) => void,
) {
  for (let from = 0; from < rows.length; from += AT_ONCE) {
    const conversations = rows.slice(from, from + AT_ONCE).map(({ threadId, id }) => ({ threadId, ids: [id] }))
    const answer = await place.call('POST', '/api/cloud-send/chats/verify', { v: 1, conversations })
    if (!answer.ok) return
    for (const { threadId, missing } of readMissing(answer.body)?.conversations ?? [])
      seen(threadId, missing.length > 0)
  }
}
