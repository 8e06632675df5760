import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What a bot wrote down for itself, in notes with paths. */
export const rows: Rows<Place> = ({ workspace: { bots, notes } }) => [
  row({
    at: 'GET /api/bots/:id/memory',
    who: ['owner'],
    answer: ({ path: { id = '' } }) => ({
      topics: notes(id)
        .all()
        .map(({ id: path }) => ({ path })),
    }),
  }),
  row({
    at: 'GET /api/bots/:id/memory/file',
    who: ['owner'],
    answer({ path: { id = '' }, query }) {
      const note = notes(id).get(query.get('path') ?? '')
      return { exists: Boolean(note), text: note?.text ?? '' }
    },
  }),
  row({
    at: 'PUT /api/bots/:id/memory/file',
    who: ['owner'],
    body: v.object({ path: v.pipe(v.string(), v.nonEmpty(), v.maxLength(200)), text: v.string() }),
    answer({ path: { id = '' }, body }) {
      if (!bots.get(id)) return refused(404, 'there is no such bot')
      notes(id).put({ id: body.path, text: body.text })
      return { ok: true }
    },
  }),
]
