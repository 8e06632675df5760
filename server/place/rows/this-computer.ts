import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What only the desktop that started this server asks. */
export const rows: Rows<Place> = ({ kind, launchId, screen }) => {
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
    // For the jobs of bots that live elsewhere.
    row({
      at: 'POST /api/desktop/shared-computer-control',
      who: ['owner'],
      body: v.object({ id: v.pipe(v.string(), v.uuid()), action: v.picklist(['acquire', 'release']) }),
      answer({ body: { id, action } }) {
        if (action === 'release') screen?.lock.give(id)
        const busy = action === 'acquire' ? screen?.lock.take(id) : undefined
        return busy ? refused(409, busy, { code: 'bot' }) : { ok: true }
      },
    }),
  ]
}
