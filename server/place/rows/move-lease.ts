import * as v from 'valibot'
import { answered, type Rows, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** After each ask. A computer that moves asks again every three minutes. */
const LASTS_MS = 10 * 60_000
const holder = { v: v.literal(1), holder: v.pipe(v.string(), v.nonEmpty()) }
const ask = v.union([
  v.object({ ...holder, release: v.literal(true) }),
  v.object({ ...holder, label: v.pipe(v.string(), v.maxLength(120)) }),
])

/** One computer at a time moves here: what costs much would otherwise go on several times at once. */
export const rows: Rows<Place> = ({ clock }) => {
  let held = { holder: '', label: '', until: 0 }

  return [
    row({
      at: 'POST /api/cloud-send/lease',
      who: ['owner'],
      body: ask,
      answer({ body }) {
        const now = clock.now()
        const isOthers = held.until > now && held.holder !== body.holder
        const { label, until } = held
        if ('release' in body) {
          if (!isOthers) held = { ...held, until: 0 }
          return { v: 1, held: false }
        }
        if (isOthers) return answered({ v: 1, held: false, label, until }, { status: 409 })
        held = { holder: body.holder, label: body.label, until: now + LASTS_MS }
        return { v: 1, held: true, until: held.until }
      },
    }),
  ]
}
