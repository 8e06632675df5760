import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import { type AutomationKind, SHORTEST_MS } from '../../workspace/automations.ts'
import type { Place } from '../place.ts'

const routine = v.object({
  id: v.optional(id),
  botId: v.string(),
  title: v.pipe(v.string(), v.nonEmpty(), v.maxLength(120)),
  prompt: v.pipe(v.string(), v.nonEmpty()),
  /** Milliseconds from one run to the next. */
  every: v.pipe(v.number(), v.minValue(SHORTEST_MS)),
  /** One of these runs, in milliseconds since 1970. */
  from: v.optional(v.pipe(v.number(), v.safeInteger())),
  enabled: v.optional(v.boolean(), true),
})
const SHOWN_RUNS = 20

export const rows: Rows<Place> = ({ automations, travellers, workspace: { bots } }) => {
  const all = (kind: AutomationKind) => automations.all().filter(({ id }) => id.startsWith(`${kind}:`))
  const isAway = (botId?: string) => travellers.movedTo(botId) !== undefined
  const away = () => refused(409, 'the bot has left, or is on its way')
  function turned(kind: AutomationKind, id = '', enabled = true) {
    const key = `${kind}:${id}`
    const known = automations.get(key)
    if (known && enabled && travellers.turnOnLater(known.botId, key)) return known
    const way = travellers.movedTo(known?.botId)
    // Whoever tries until it is on tries for ever only while its bot may come back.
    if (enabled && way) return way.state === 'moved' ? refused(404, 'it has left with its bot') : away()
    return automations.turn(key, enabled) ?? refused(404, 'there is no such automation')
  }
  const enabled = v.object({ enabled: v.boolean() })

  return [
    row({
      at: 'GET /api/routines',
      who: ['owner'],
      answer: () => ({
        routines: all('routine').map((one) => ({ ...one, runs: automations.runs(one.id, SHOWN_RUNS) })),
      }),
    }),
    row({
      at: 'POST /api/routines',
      who: ['owner'],
      body: routine,
      answer({ body }) {
        if (!bots.get(body.botId)) return refused(404, 'there is no such bot')
        return isAway(body.botId) ? away() : automations.add('routine', body)
      },
    }),
    row({
      at: 'PATCH /api/routines/:id',
      who: ['owner'],
      body: enabled,
      answer: ({ path, body }) => turned('routine', path.id, body.enabled),
    }),
    row({
      at: 'DELETE /api/routines/:id',
      who: ['owner'],
      answer: ({ path }) =>
        automations.remove(`routine:${path.id}`) ? { ok: true } : refused(404, 'there is no such automation'),
    }),
    row({
      at: 'PATCH /api/webhooks/:id',
      who: ['owner'],
      body: enabled,
      answer: ({ path, body }) => turned('webhook', path.id, body.enabled),
    }),
    row({
      at: 'PATCH /api/app-triggers/:id',
      who: ['owner'],
      body: enabled,
      answer: ({ path, body }) => turned('app-event', path.id, body.enabled),
    }),
    // A call is on while it has a next time, which this works out.
    row({ at: 'PATCH /api/calendar-calls/:id', who: ['owner'], answer: ({ path }) => turned('call', path.id) }),
    row({
      at: 'GET /api/webhooks',
      who: ['owner'],
      answer: () => ({ webhooks: all('webhook').map(({ botId, enabled }) => ({ botId, enabled })) }),
    }),
  ]
}
