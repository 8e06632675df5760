import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What only the desktop that started this server asks. */
export const rows: Rows<Place> = ({ kind, launchId, workspace: { bots, chats }, turns }) => {
  if (kind !== 'computer') return []
  /** The bot that is at work, by name. */
  function busy() {
    const chat = chats.all().find(({ id }) => turns.isBusy(id))
    return chat ? (bots.get(chat.bot ?? '')?.name ?? chat.id) : null
  }

  return [
    row({ at: 'GET /api/brand', who: 'anybody', answer: () => ({ source: 'app' }) }),
    row({ at: 'GET /api/move/freeze', who: ['owner'], answer: () => ({ busy: busy() }) }),
    row({ at: 'POST /api/auth/stream-ticket', who: ['owner'], answer: () => ({ ticket: randomUUID() }) }),
    row({
      at: 'POST /api/diagnostics/launch',
      who: ['owner'],
      body: v.looseObject({ launchId: v.string() }),
      answer: ({ body }) => (body.launchId === launchId ? { ok: true } : refused(409, 'another launch')),
    }),
  ]
}
