import * as v from 'valibot'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { type Answer, ask, type Fetch } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'

const ANSWER_MS = 15_000
const BY = { by: 'update-all' }

const text = lenient(v.string())
const readCheck = cleaner(v.object({ current: v.string(), latest: text, available: v.boolean(), command: text }))
/** The whole of it is kept for the page, which tells why an update failed. */
const readStatus = cleaner(
  v.looseObject({
    mode: v.string(),
    current: v.string(),
    activeTurns: lenient(v.number()),
    command: text,
    retryAt: lenient(v.number()),
    run: lenient(v.looseObject({ outcome: v.string(), from: text, at: lenient(v.number()), to: text, reason: text })),
  }),
)
const engine = v.object({
  driverKind: v.fallback(v.string(), ''),
  name: v.string(),
  current: v.string(),
  latest: v.fallback(v.nullable(v.string()), null),
  state: v.picklist(['current', 'behind', 'updating', 'updated', 'waiting', 'failed']),
  reason: text,
})
const readEngines = cleaner(v.object({ running: v.boolean(), activeTurns: v.number(), engines: v.array(engine) }))
const readHold = cleaner(v.object({ held: lenient(v.boolean()), busy: lenient(v.number()), heldBy: text }))
const readVersion = cleaner(v.object({ environmentId: v.string(), version: v.string() }))
const readReply = cleaner(v.object({ code: text, status: v.optional(v.unknown()) }))

export type UpdateCheck = NonNullable<ReturnType<typeof readCheck>>
export type UpdateStatus = NonNullable<ReturnType<typeof readStatus>>
export type EnginesAnswer = NonNullable<ReturnType<typeof readEngines>>

/** A computer with a server on it, and who asks there with the person's sign-in. */
export interface Machine {
  readonly origin: string
  readonly fetch: Fetch
  readonly clock?: Clock
}

/** What a server answers about its updates. None of it ever fails: what isn't an answer is nothing. */
export function updateRoutes({ origin, fetch, clock = realClock }: Machine) {
  const sending = { fetch, clock, silenceMs: ANSWER_MS, wholeMs: ANSWER_MS }
  const call = (method: string, route: string, json?: unknown) =>
    ask(origin + route, { ...sending, method, json, credentials: 'include', headers: { origin } })
  const fresh = (isFresh: boolean) => (isFresh ? '?fresh=1' : '')

  return {
    async check(isFresh: boolean) {
      const answer = await call('GET', `/api/updates/check${fresh(isFresh)}`)
      return { status: statusOf(answer), check: readCheck(good(answer)) }
    },
    async status() {
      const answer = await call('GET', '/api/updates/server')
      const isAdminOnly = statusOf(answer) === 403 && readReply(said(answer))?.code === 'admin_only'
      return { isAnswered: answer.outcome !== 'nothing', isAdminOnly, status: readStatus(good(answer)) }
    },
    /** Asks it to update itself. Without an answer, it may be at it already. */
    async update() {
      const answer = await call('POST', '/api/updates/server', {})
      const { code, status } = readReply(said(answer)) ?? {}
      return { status: statusOf(answer), code, told: readStatus(status) }
    },
    async engines({ isFresh = false, press = false } = {}) {
      const route = '/api/updates/engines'
      return readEngines(good(press ? await call('POST', route, {}) : await call('GET', route + fresh(isFresh))))
    },
    /** Keeps new chats from starting there. A number: as many still run. */
    async hold(): Promise<'held' | 'unsupported' | number | undefined> {
      const answer = await call('POST', '/api/updates/hold', BY)
      const status = statusOf(answer)
      if (status === 404 || status === 405) return 'unsupported'
      const { held, busy, heldBy } = readHold(said(answer)) ?? {}
      if (status === 409) return busy ?? (heldBy === undefined ? undefined : 1)
      return good(answer) && held ? 'held' : undefined
    },
    letGo: () => call('DELETE', '/api/updates/hold', BY),
    /** Which release answers there now, as it tells anybody. */
    async version() {
      const answer = await ask(origin + DESCRIPTOR, sending)
      return readVersion(good(answer))?.version.slice(0, 32)
    },
  }
}
export type UpdateRoutes = ReturnType<typeof updateRoutes>

const statusOf = (answer: Answer) => (answer.outcome === 'nothing' ? undefined : answer.status)
const said = (answer: Answer) => (answer.outcome === 'answer' ? answer.json : undefined)
const good = (answer: Answer) => (answer.outcome === 'answer' && answer.ok ? answer.json : undefined)
