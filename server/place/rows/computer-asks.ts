import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const report = v.strictObject({
  name: v.pipe(v.string(), v.nonEmpty(), v.maxLength(120)),
  platform: v.nullable(v.picklist(['darwin', 'win32', 'linux'])),
  paused: v.boolean(),
  screen: v.strictObject({ ready: v.boolean(), reason: v.nullable(v.string()) }),
  terminal: v.boolean(),
  heard: v.number(),
  answers: v.array(
    v.strictObject({
      id: v.string(),
      outcome: v.picklist(['turning-on', 'declined', 'failed']),
      reason: v.optional(v.string()),
    }),
  ),
})

/** What bots ask of the person's computer. */
export const rows: Rows<Place> = ({ kind, computerAsks }) => {
  if (kind !== 'cloud' && kind !== 'server') return []
  return [
    row({
      at: 'POST /api/shared-computers/asks',
      who: ['owner'],
      body: report,
      answer: ({ body, gone }) => computerAsks.hear(body, body, gone),
    }),
    row({
      at: 'POST /api/computer-asks/:id/turn-on',
      who: ['owner'],
      answer({ path: { id = '' } }) {
        if (!computerAsks.isThere()) return refused(409, 'Your computer is off, or the app isn’t open there.')
        return computerAsks.turnOn(id) ? { ok: true } : refused(404, 'Nobody asks for that any more.')
      },
    }),
  ]
}
