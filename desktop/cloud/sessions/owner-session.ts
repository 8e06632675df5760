import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import type { Clock } from '../../ground/clock.ts'
import { type CloudAnswer, readAnswer, readFile } from '../../ground/cloud-answer.ts'
import { type Fetch, type Sending, send, sendingMs } from '../../ground/requests.ts'
import { SESSION_TOKEN } from '../../ground/token-forms.ts'

export { type CloudAnswer, readAnswer, readFile }

export interface CallOptions {
  /** The longest that it may take, for a request that asks for much work. */
  readonly timeoutMs?: number
}

/** The app signed in at one Cloud as its owner. Its token never leaves it. */
export interface OwnerSession {
  readonly origin: string
  /** Fails when nothing answered; every answer is a value. */
  call(method: string, route: string, body?: unknown, options?: CallOptions): Promise<CloudAnswer>
  upload(route: string, bytes: Uint8Array, type: string): Promise<CloudAnswer>
  /** The answer unread, for a download of any size: only a silence ends it, unless a limit is given for all of it. */
  fetch(route: string, init?: RequestInit & CallOptions & Pick<Sending, 'wholeMs'>): Promise<Response>
  /** Signs out, or gives the session back to whoever keeps it. */
  close(): Promise<void>
}

/** A Cloud that a session can be opened at. */
export interface CloudTarget {
  readonly origin: string
  /** Asks for a code that lets somebody in there once, and says what Cloud it is for. */
  grant(): Promise<{ readonly origin: string; readonly code: string }>
}

export interface SessionKind {
  /** By which the person finds it in the Cloud's list of sessions. */
  readonly label?: string
  /** False for work that the person waits for: it keeps a Cloud awake. */
  readonly background?: boolean
}

const REQUEST_MS = 120_000
const PAIRING_MS = 30_000
const ERROR_MAX = 300
const NOT_READY = 'My Cloud is not ready. Check it in Settings → Plan & billing, then try again.'

const signedIn = v.object({ token: v.pipe(v.string(), v.regex(SESSION_TOKEN)) })

interface Needs extends SessionKind {
  /** Without the window's cookies, and patient enough for the longest request. */
  readonly fetch: Fetch
  readonly clock?: Clock
}

/** Signs the app in at a Cloud, with a code for that Cloud alone. */
export async function openOwnerSession(
  { origin, grant: askGrant }: CloudTarget,
  { label = 'Send to My Cloud', ...needs }: Needs,
): Promise<OwnerSession> {
  const grant = await askGrant().catch((cause: unknown) => {
    throw new Error((cause instanceof Error && cause.message.trim().slice(0, ERROR_MAX)) || NOT_READY, { cause })
  })
  // A code for another address would let that one in here.
  if (grant.origin !== origin) throw new Error(NOT_READY)

  const pairing = { method: 'POST', json: { code: grant.code, label }, ...within(PAIRING_MS) }
  const { status, ok, body } = await readAnswer(await askAt(origin, needs)('/api/auth/pair', pairing))
  if (!ok || !v.is(signedIn, body)) {
    throw Object.assign(new Error('This app could not sign in to My Cloud. Try again.'), { status })
  }
  return sessionWith(body.token, origin, needs)
}

/** The app signed in with a token that it was given. */
export function sessionWith(token: string, origin: string, needs: Omit<Needs, 'label'>): OwnerSession {
  const ask = askAt(origin, needs)
  const signature = { authorization: `Bearer ${token}` }
  const signed = async (route: string, init: Omit<Sending, 'fetch'>) =>
    readAnswer(await ask(route, { ...init, headers: { ...signature, ...init.headers } }))
  const session: OwnerSession = {
    origin,
    call: (method, route, json, { timeoutMs } = {}) =>
      signed(route, { method, json, ...within(timeoutMs || REQUEST_MS) }),
    upload: (route, bytes, type) =>
      signed(route, {
        method: 'POST',
        body: bytes as Uint8Array<ArrayBuffer>,
        headers: { 'content-type': type },
        ...within(REQUEST_MS + sendingMs(bytes)),
      }),
    fetch: (route, { timeoutMs, headers, ...init } = {}) =>
      ask(route, {
        ...init,
        headers: { ...signature, ...Object.fromEntries(new Headers(headers)) },
        silenceMs: timeoutMs || REQUEST_MS,
      }),
    async close() {
      // Nobody waits for that.
      await signed('/api/auth/logout', { method: 'POST', json: {}, headers: BACKGROUND_HEADERS, ...within(REQUEST_MS) })
    },
  }
  return session
}

const askAt =
  (origin: string, { fetch, clock, background = true }: Omit<Needs, 'label'>) =>
  (route: string, { headers, ...init }: Omit<Sending, 'fetch'>) =>
    send(origin + route, {
      fetch,
      ...(clock && { clock }),
      ...init,
      headers: { ...(background && BACKGROUND_HEADERS), ...Object.fromEntries(new Headers(headers)) },
    })
const within = (ms: number) => ({ silenceMs: ms, wholeMs: ms })
