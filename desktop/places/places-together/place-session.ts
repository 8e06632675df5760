import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { SESSION_TOKEN } from '../../ground/token-forms.ts'
import type { PlaceKey } from './listed-bots.ts'

/** How a place lists the sessions that are opened here. */
export const SESSION_LABEL = "This computer's window"
export const PAIR_MS = 30_000
const SIGN_OUT_MS = 10_000

export const sessionId = v.pipe(v.string(), v.regex(/^[\w-]{1,64}$/))
const readPaired = cleaner(
  v.object({
    token: v.pipe(v.string(), v.regex(SESSION_TOKEN)),
    session: lenient(v.object({ id: lenient(sessionId) })),
    environment: lenient(v.object({ environmentId: lenient(v.string()) })),
  }),
)

/** A place's refusal of a code, with its status. */
class PairRefused extends Error {
  readonly status: number | undefined
  constructor(status: number | undefined) {
    super(`pair refused (${status ?? 'no answer'})`)
    this.status = status
  }
}

/** Tells this computer's server how it reaches a place's bots. */
type Post = (message: object) => void

/** A session at another place. Its token never leaves this file but for that place and for this computer's server. */
export interface PlaceSession {
  /** By which the place lists it. */
  readonly id: string | undefined
  /** Who gave it. */
  readonly environmentId: string | undefined
  /** Lets this computer's server forward conversations with it. */
  tell(post: Post, place: PlaceKey, name?: string): void
  /** Answers whether the place has ended it. */
  signOut(): Promise<boolean>
}

export const tellClosed = (post: Post, place: PlaceKey) => post({ type: 'marlzelk:place-session', place, token: null })

/** Opens a session with a code that lets in once. Never broken off: a token that nobody knows of couldn't be signed out. */
export async function openPlaceSession(
  origin: string,
  code: string,
  net: { readonly fetch: Fetch; readonly clock: Clock },
): Promise<PlaceSession> {
  const json = { code, label: SESSION_LABEL }
  const answer = await ask(`${origin}/api/auth/pair`, { ...net, method: 'POST', json, wholeMs: PAIR_MS })
  const paired = answer.outcome === 'answer' && answer.ok ? readPaired(answer.json) : undefined
  if (!paired) throw new PairRefused(answer.outcome === 'nothing' ? undefined : answer.status)

  const { token, session, environment } = paired
  return {
    id: session?.id,
    environmentId: environment?.environmentId,
    tell: (post, place, name) => post({ type: 'marlzelk:place-session', place, origin, token, ...(name && { name }) }),
    async signOut() {
      const headers = { ...BACKGROUND_HEADERS, authorization: `Bearer ${token}` }
      const sending = { ...net, method: 'POST', headers, json: {}, wholeMs: SIGN_OUT_MS }
      const answer = await ask(`${origin}/api/auth/logout`, sending)
      return answer.outcome !== 'nothing' && answer.ok
    },
  }
}
