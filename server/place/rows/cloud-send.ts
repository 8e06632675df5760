import * as v from 'valibot'
import { type Rows, row } from '../../http.ts'
import { listItems } from '../listed/items.ts'
import type { Place } from '../place.ts'

const texts = v.array(v.string())

/** What is here for a send: all of it, or one item with what belongs to it. */
export const rows: Rows<Place> = (place) => [
  row({
    at: 'POST /api/cloud-send/scope',
    who: ['owner'],
    body: v.object({ v: v.literal(1), bots: texts }),
    answer: ({ body }) => ({ scope: place.choices.make(body.bots) }),
  }),
  row({
    at: 'GET /api/cloud-send/changes',
    who: ['owner'],
    answer({ query }) {
      const ids = new Set((query.get('bots') ?? '').split(','))
      const chosen = place.workspace.bots.all().filter(({ id }) => ids.has(id))
      const paths = chosen.flatMap(({ cwd }) => (typeof cwd === 'string' && cwd ? cwd : []))
      const routines = place.automations.all().filter(({ botId, enabled }) => enabled && ids.has(botId)).length
      return { v: 1, facts: { bots: chosen.length, routines, folder: paths[0] ?? null, paths: [...new Set(paths)] } }
    },
  }),
  row({
    at: 'GET /api/cloud-send',
    who: ['owner'],
    answer({ query }) {
      const asked = { move: query.get('move') === '1', bots: place.choices.of(query), item: query.get('item') }
      return { v: 1, appVersion: place.version, items: listItems(place, asked), chats: 1, vault: 1 }
    },
  }),
]
