import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const change = v.object({
  name: v.optional(v.pipe(v.string(), v.trim(), v.nonEmpty(), v.maxLength(120))),
  text: v.optional(v.string()),
})
const noApp = () => refused(404, 'there is no such app')

export const rows: Rows<Place> = ({ workspace: { savedApps } }) => [
  row({
    at: 'GET /api/local-apps',
    who: ['owner'],
    answer: () => ({ apps: savedApps.all().map(({ text: _, ...app }) => app) }),
  }),
  row({
    at: 'GET /api/local-apps/:id',
    who: ['owner'],
    answer: ({ path: { id = '' } }) => savedApps.get(id) ?? noApp(),
  }),
  row({
    at: 'PATCH /api/local-apps/:id',
    who: ['owner'],
    body: change,
    answer: ({ path: { id = '' }, body }) => (savedApps.change(id, body) ? { ok: true } : noApp()),
  }),
]
