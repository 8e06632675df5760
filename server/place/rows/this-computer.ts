import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What only the desktop that started this server asks. */
export const rows: Rows<Place> = ({ kind, launchId }) => {
  if (kind !== 'computer') return []
  return [
    row({ at: 'GET /api/brand', who: 'anybody', answer: () => ({ source: 'app' }) }),
    row({ at: 'POST /api/auth/stream-ticket', who: ['owner'], answer: () => ({ ticket: randomUUID() }) }),
    row({
      at: 'POST /api/diagnostics/launch',
      who: ['owner'],
      body: v.looseObject({ launchId: v.string() }),
      answer: ({ body }) => (body.launchId === launchId ? { ok: true } : refused(409, 'another launch')),
    }),
  ]
}
