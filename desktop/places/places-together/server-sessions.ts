import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Fetch } from '../../ground/requests.ts'
import { askSignedIn, whoseServer } from './ask-signed-in.ts'
import type { ServerBehind, ServerKey } from './listed-bots.ts'
import type { MadeSessions } from './made-sessions.ts'
import { openPlaceSession, PAIR_MS, type PlaceSession, SESSION_LABEL } from './place-session.ts'
import { whoAnswers } from './who-answers.ts'

const readCode = cleaner(v.object({ code: v.string() }))

export interface ServerPlace extends ServerBehind {
  readonly key: ServerKey
}

/** Opens sessions at the person's own servers, on the strength of the window's sign-in there, and ends forgotten ones. */
export function createServerSessions({
  fetch,
  cookieFetch,
  made,
  clock,
}: {
  fetch: Fetch
  cookieFetch: Fetch
  made: MadeSessions
  clock: Clock
}) {
  const signedIn = { fetch: cookieFetch, clock }

  /** Whether the address still leads to this server. Only then may anything of the person's go there. */
  const isStill = async ({ origin, environmentId, reachable }: ServerPlace) =>
    reachable() && (await whoAnswers(origin, { fetch, clock }))?.environmentId === environmentId

  const whose = async (server: ServerPlace) =>
    (await isStill(server)) ? whoseServer(server, signedIn) : ('elsewhere' as const)

  async function endLeft({ key, origin }: ServerPlace, ids: readonly string[]) {
    const ended = await Promise.all(
      ids.map(async (id) => {
        const answer = await askSignedIn(origin, `/api/auth/sessions/${id}`, { ...signedIn, method: 'DELETE' })
        return answer.outcome !== 'nothing' && (answer.ok || answer.status === 404) ? [id] : []
      }),
    )
    made.remove(key, ended.flat())
  }

  return {
    isStill,
    whose,
    /** Fails with the reason when the server isn't the person's now, or gives no session. */
    async open(server: ServerPlace, isWanted: () => boolean): Promise<PlaceSession> {
      const { key, origin } = server
      const left = made.of(key)
      const owner = await whose(server)
      if (owner === 'elsewhere') throw new Error('another server answers at that address, or none')
      if (owner !== 'own') throw new Error("not this person's own server now")
      await endLeft(server, left)
      if (!isWanted()) throw new Error('let go')

      const asking = { ...signedIn, method: 'POST', json: { label: SESSION_LABEL }, wholeMs: PAIR_MS }
      const answer = await askSignedIn(origin, '/api/auth/pairing', asking)
      const given = answer.outcome === 'answer' && answer.ok ? readCode(answer.json) : undefined
      if (!given) throw new Error(`no pairing code (${answer.outcome === 'nothing' ? 'no answer' : answer.status})`)
      const session = await openPlaceSession(origin, given.code, { fetch, clock })
      if (session.id) made.add(key, session.id)
      return session
    },
    /** Ends what an earlier launch left open there. False when that has to be tried again. */
    async sweep(server: ServerPlace): Promise<boolean> {
      const left = made.of(server.key)
      if ((await whose(server)) !== 'own') return false
      await endLeft(server, left)
      return true
    },
  }
}
