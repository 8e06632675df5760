import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { SendSource } from './pass.ts'

/** What this computer's server gives at once. */
export const IDS_AT_ONCE = 5_000
const ids = v.fallback(v.optional(listOf(v.string(), IDS_AT_ONCE), []), [])
const stretchForm = v.object({
  ids,
  /** Of the visible path. */
  path: ids,
  leaf: lenient(v.string()),
  more: v.fallback(v.optional(v.boolean(), false), false),
})
export type RowIds = v.InferOutput<typeof stretchForm>
const readStretch = cleaner(stretchForm)

/** A conversation's row ids, one stretch after another. */
export async function* rowIds(source: Pick<SendSource, 'json'>, threadId: string): AsyncGenerator<RowIds> {
  for (let from = 0; ; from += IDS_AT_ONCE) {
    const stretch = readStretch(await source.json(`/api/cloud-send/chats/ids?thread=${threadId}&from=${from}`))
    if (!stretch) throw new Error("Marlzelk on this computer did not list a conversation's rows.")
    yield stretch
    if (!stretch.more) return
  }
}
