import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import { type Answer, ask, type Fetch } from '../../ground/requests.ts'
import { type EnvironmentsState, isRemote, LOCAL_ID, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { type Tunnels, wayTo } from './way-to-server.ts'
import { whoAnswers } from './who-answers.ts'

const EVERY_MS = 120_000
const ASK_MS = 10_000
const COUNT = '/api/inbox/count'
const readCount = cleaner(v.object({ count: v.pipe(v.number(), v.safeInteger(), v.minValue(0)) }))

/** Knows in which places something waits for the person: each keeps an inbox of its own, and is asked how much is in it. */
export function createInboxWatch({
  saved,
  local,
  fetch,
  cookieFetch,
  pin,
  tunnel,
  asleep,
  fallsAsleep,
  shown,
  changed,
  clock = realClock,
}: {
  saved: () => EnvironmentsState
  /** Asks this computer's server, as its owner, by a route. */
  local: Fetch
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  /** Who has proved to be the person's at a saved server. Whoever answers there instead gets no sign-in. */
  pin: (id: string) => string | undefined
  tunnel: Tunnels
  /** Whether the Cloud at this address sleeps: asking would wake it. */
  asleep: (origin: string) => boolean
  /** Whether a Cloud answers that it is going to sleep. */
  fallsAsleep: (answer: Pick<Response, 'status' | 'headers'>, origin: string) => boolean
  /** Whether the person can see the marks. */
  shown: () => boolean
  changed: () => unknown
  clock?: Clock
}) {
  const counts = new Map<string, number>()
  let onScreen: string | undefined
  let looking: Promise<void> | undefined
  let next = () => {}

  const mayAsk = (place: RemoteEntry) => wayTo(place, tunnel) === 'up' && !asleep(place.origin)

  async function askAll() {
    const before = JSON.stringify([...counts])
    const places = saved().environments.filter(isRemote).filter(mayAsk)
    await Promise.all([
      count(LOCAL_ID, ask(COUNT, { fetch: local, wholeMs: ASK_MS, clock })),
      ...places.map(async (place) => {
        if (!(await isItself(place))) return
        const sending = { fetch: cookieFetch, credentials: 'include', headers: BACKGROUND_HEADERS } as const
        await count(place.id, ask(place.origin + COUNT, { ...sending, wholeMs: ASK_MS, clock }), place.origin)
      }),
    ])
    if (JSON.stringify([...counts]) !== before) changed()
  }

  async function isItself({ id, origin }: RemoteEntry): Promise<boolean> {
    const known = pin(id)
    return !known || (await whoAnswers(origin, { fetch, clock }))?.environmentId === known
  }

  /** One that doesn't answer keeps its last number. */
  async function count(id: string, asked: Promise<Answer>, origin?: string) {
    const answer = await asked
    if (answer.outcome === 'nothing' || (origin !== undefined && fallsAsleep(answer, origin))) return
    const told = answer.outcome === 'answer' && answer.ok ? readCount(answer.json) : undefined
    if (told) counts.set(id, told.count)
    else counts.delete(id)
  }

  function look(): Promise<void> {
    if (looking || !shown()) return looking ?? Promise.resolve()
    looking = askAll().finally(() => {
      looking = undefined
    })
    return looking
  }

  function lookNowAndThen() {
    next()
    next = clock.after(EVERY_MS, lookNowAndThen)
    void look()
  }

  return {
    look,
    /** Whether something waits in a place that isn't on screen. Nobody is asked before somebody wants to know. */
    waiting(id: string): boolean {
      const { activeId } = saved()
      // What was read in the place that the person has just left doesn't wait any more.
      if (activeId !== onScreen) {
        onScreen = activeId
        lookNowAndThen()
      }
      return id !== activeId && (counts.get(id) ?? 0) > 0
    },
  }
}
