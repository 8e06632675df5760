import * as v from 'valibot'
import { type Rows, row } from '../../http.ts'
import { settings } from '../../workspace/usable.ts'
import type { Place } from '../place.ts'

const given = v.object({
  v: v.literal(1),
  conversations: v.pipe(v.array(v.object({ threadId: v.string(), settings })), v.maxLength(500)),
})

/** What each conversation has of its own, such as its model, from the place that it came from. */
export const rows: Rows<Place> = ({ workspace: { chats, store } }) => [
  row({
    at: 'POST /api/cloud-send/chats/settings',
    who: ['owner'],
    body: given,
    answer: ({ body }) =>
      store.atOnce(() => ({
        changed: body.conversations.filter(({ threadId, settings }) => chats.settle(threadId, settings)).length,
      })),
  }),
]
