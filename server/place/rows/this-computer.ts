import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { desktopActivity } from '../learning-service.ts'
import type { Place } from '../place.ts'

/** As long as many computers wait before they fall asleep. One that is awake until then stays so for what bots do next. */
const SOON_MS = 15 * 60_000

/** What only the desktop that started this server asks. */
export const rows: Rows<Place> = ({ kind, lastLaunch, learningService, screen, automations, turns, clock }) => {
  if (kind !== 'computer') return []
  return [
    row({ at: 'GET /api/brand', who: 'anybody', answer: () => ({ source: 'app' }) }),
    row({ at: 'POST /api/auth/stream-ticket', who: ['owner'], answer: () => ({ ticket: randomUUID() }) }),
    row({
      at: 'POST /api/diagnostics/launch',
      who: ['owner'],
      body: v.unknown(),
      answer: ({ body }) => ({ complete: lastLaunch.take(body) }),
    }),
    row({ at: 'GET /api/diagnostics/performance', who: 'anybody', answer: () => ({ text: lastLaunch.text() }) }),
    // Whether this computer has to stay awake for what bots do by themselves.
    row({
      at: 'GET /api/routines/wake',
      who: 'anybody',
      answer() {
        if (turns.isRunning()) return { hold: true, reason: 'running' }
        const at = automations.nextRun()
        return at !== undefined && at - clock.now() <= SOON_MS ? { hold: true, reason: 'due', at } : { hold: false }
      },
    }),
    row({
      at: 'POST /api/ostrevin/personal/events',
      who: ['owner'],
      body: desktopActivity,
      answer({ body }) {
        learningService.take(body)
        return { ok: true }
      },
    }),
    row({
      at: 'GET /api/ostrevin/personal/desktop/summary',
      who: ['owner'],
      answer: () => ({ consent: true, observation_paused: false, last: learningService.last() }),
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
