import * as v from 'valibot'
import { withoutMissing } from '../../../desktop/ground/forms.ts'
import { answered, type Rows, row } from '../../http.ts'
import type { Place } from '../place.ts'

const holder = { v: v.literal(1), holder: v.pipe(v.string(), v.nonEmpty()) }
/** When each automation runs next, so that none runs twice for the same time. */
const progress = v.record(v.string(), v.number())
const routines = v.optional(progress, {})
const ask = v.union([
  v.looseObject({
    ...holder,
    release: v.literal(true),
    forget: v.optional(v.boolean()),
    /** Missing from a computer that doesn't know how far it got. */
    routines: v.optional(progress),
  }),
  v.looseObject({ ...holder, computer: v.string(), routines }),
])
const here = v.looseObject({
  v: v.literal(1),
  state: v.picklist(['off', 'waiting', 'running']),
  computer: v.optional(v.string()),
  /** While it waits, it answers whoever writes to its bots, and begins nothing else. */
  answers: v.optional(v.boolean()),
  routines,
})

/** Which of the person's places runs their bots now. */
export const rows: Rows<Place> = ({ homeLease, automations, movers }) => [
  row({
    at: 'GET /api/home-lease',
    who: ['owner'],
    answer() {
      const { holder, computer } = homeLease.home() ?? {}
      return {
        v: 1,
        held: homeLease.isHeld(),
        ...(holder && { home: { holder, computer } }),
        movers: movers.all().map(({ id: environmentId, computer }) => ({ environmentId, computer })),
      }
    },
  }),
  row({
    at: 'POST /api/home-lease',
    who: ['owner'],
    body: ask,
    answer({ body }) {
      homeLease.settle()
      const before = homeLease.home()
      const isHolders = before?.holder === body.holder
      // Whoever ran them says how far they are. Whoever takes them over hears it from here.
      const ran = Object.entries(body.routines ?? {}).filter(([id]) => isHolders && before.runs?.includes(id))
      const next = automations.progress()
      // One that never heard that it runs them still says how far they were before.
      const isNew = ([id, due]: [string, number]) => due >= (next[id] ?? 0) || before?.late?.[id] === due
      if (homeLease.isHeld()) automations.goOnFrom(Object.fromEntries(ran.filter(isNew)))
      if ('release' in body) {
        homeLease.release(body.holder, { forget: body.forget === true, isKnown: body.routines !== undefined })
        return { v: 1, held: false }
      }
      // What it had no time for before it fell silent, it does now.
      const late = homeLease.lateAt(body.holder, Object.fromEntries(ran))
      const { holder, computer } = homeLease.take(body.holder, String(body.computer), Object.keys(body.routines), late)
      if (holder !== body.holder) return answered({ v: 1, held: false, computer }, { status: 409 })
      return { v: 1, held: true, routines: { ...automations.progress(), ...late } }
    },
  }),
  row({
    at: 'GET /api/home-lease/here',
    who: ['owner'],
    answer() {
      homeLease.heard()
      return { v: 1, state: homeLease.state(), answers: homeLease.answers(), routines: automations.progress() }
    },
  }),
  row({
    at: 'POST /api/home-lease/here',
    who: ['owner'],
    body: here,
    answer({ body: { state, computer, answers, routines } }) {
      // It waited for another place, which ran what fell due meanwhile.
      if (state === 'off' && homeLease.state() === 'waiting') automations.skip()
      automations.goOnFrom(routines)
      homeLease.turn(state, withoutMissing({ computer, answers }))
      return { v: 1, state }
    },
  }),
]
