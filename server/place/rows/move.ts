import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'
import { workAt } from '../work.ts'

const destination = v.object({ cloud: v.optional(v.string()), place: v.optional(v.string()) })

/** A place stops for its bots to move away, and goes on when they don't, or come back. */
export const rows: Rows<Place> = (place) => {
  const { workspace, automations, stop, begin, rest } = place

  return [
    row({
      at: 'GET /api/move/freeze',
      who: ['owner'],
      answer: () => ({ frozen: stop.on(), ...stop.to(), busy: workAt(place)?.busy ?? null }),
    }),
    row({
      at: 'POST /api/move/freeze',
      who: ['owner'],
      body: destination,
      answer({ body }) {
        const holds = workAt(place)
        if (holds) return refused(409, 'a bot is at work', holds)
        stop.begin(body)
        rest()
        return { frozen: true }
      },
    }),
    row({
      at: 'DELETE /api/move/freeze',
      who: ['owner'],
      body: v.object({ automations: v.optional(v.literal('off')), moved: v.optional(v.literal(true)) }),
      answer({ body }) {
        // First: if this server ends in between, it stands still, and is asked again.
        if (body.automations) automations.turnAllOff()
        if (stop.on()) {
          if (body.moved || stop.wasMove()) automations.skip()
          stop.end()
          begin()
        }
        return { frozen: false }
      },
    }),
    row({
      at: 'POST /api/move/forget',
      who: ['owner'],
      answer() {
        if (!stop.on()) return refused(409, 'the bots live here')
        workspace.forget()
        return { ok: true }
      },
    }),
  ]
}
