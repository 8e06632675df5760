import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What the panel beside the chat says of a bot's browser. */
export const rows: Rows<Place> = ({ browsers }) => {
  if (!browsers) return []
  return [
    row({
      at: 'GET /api/bots/:id/browser',
      who: ['owner'],
      answer({ path: { id = '' } }) {
        const open = browsers.opened()
        const tab = open?.tab(id)
        return tab ? { ...tab, dialog: open?.asking(id)?.dialog, held: open?.isHeld(id) } : {}
      },
    }),
    row({
      at: 'POST /api/bots/:id/browser/answer',
      who: ['owner'],
      body: v.object({ accept: v.boolean(), promptText: v.optional(v.string()) }),
      answer: ({ path: { id = '' }, body }) =>
        browsers.opened()?.answer(id, body) ?? refused(404, 'this bot has no browser open'),
    }),
  ]
}
