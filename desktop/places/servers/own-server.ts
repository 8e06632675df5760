import type { Clock } from '../../ground/clock.ts'
import { type CloudAnswer, readAnswer } from '../../ground/cloud-answer.ts'
import { type Fetch, type Sending, send, sendingMs } from '../../ground/requests.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { whoseServer } from '../places-together/ask-signed-in.ts'
import { type WhoAnswers, whoAnswers } from '../places-together/who-answers.ts'

const REQUEST_MS = 120_000

/** A server that the person saved, and who it proved to be. */
interface OwnServerPlace {
  readonly origin: string
  readonly name: string
  readonly environmentId: string
}

export interface OwnServerNeeds {
  /** Without the window's cookies. */
  readonly fetch: Fetch
  /** With them: the app has no sign-in of its own at such a server. */
  readonly cookieFetch: Fetch
  readonly clock?: Clock
}

/** What a server says of the window's sign-in there. */
interface ServerWord extends WhoAnswers {
  readonly whose: 'own' | 'not-own' | 'signed-out'
}

/** Why no session opens at a server that answers, in the order in which it is found out. */
const REFUSALS = {
  'other-server': { code: 'other_server', text: 'native.home.serverChanged' },
  'signed-out': { code: 'signed_out', text: 'native.home.signedOut', status: 401 },
  'not-own': { code: 'not_own', text: 'native.home.otherPeople' },
} as const

/**
 * Asks a server who it is, and only then, with the window's sign-in, whose. One that isn't the expected server never
 * gets that far. Fails when nothing answers.
 */
export async function askServer(
  origin: string,
  { fetch, cookieFetch, ...time }: OwnServerNeeds,
  expected?: string,
): Promise<ServerWord | 'other-server'> {
  const server = await whoAnswers(origin, { fetch, ...time })
  if (!server) throw unreached()
  const { environmentId } = server
  if (expected !== undefined && environmentId !== expected) return 'other-server'
  const whose = await whoseServer({ origin, environmentId }, { fetch: cookieFetch, ...time })
  if (whose === 'failing' || whose === 'outdated') throw unreached()
  return { ...server, whose }
}

/**
 * The window's own sign-in at a server of the person's, as a session of the app's. Opening it proves anew that the same
 * server answers and is theirs alone; closing it leaves the window signed in.
 */
export async function openServerSession(place: OwnServerPlace, { t, ...needs }: OwnServerNeeds & { t: NativeText }) {
  const { origin, name, environmentId } = place
  const word = await askServer(origin, needs, environmentId)
  const found = word === 'other-server' ? word : word.whose
  if (found !== 'own') {
    const { text, ...refusal } = REFUSALS[found]
    throw Object.assign(new Error(t(text, { name })), refusal)
  }

  const { cookieFetch, clock } = needs
  return sessionOver(origin, (route, { headers, ...init }) =>
    send(origin + route, {
      fetch: cookieFetch,
      ...(clock && { clock }),
      credentials: 'include',
      ...init,
      headers: { ...Object.fromEntries(new Headers(headers)), origin },
    }),
  )
}

interface Limit {
  readonly timeoutMs?: number
}
const within = (ms: number = REQUEST_MS) => ({ silenceMs: ms, wholeMs: ms })

/** A session of requests that somebody else signs. Nothing has to be signed out. */
export const sessionOver = (
  origin: string,
  ask: (route: string, init: Omit<Sending, 'fetch'>) => Promise<Response>,
) => ({
  origin,
  call: async (method: string, route: string, json?: unknown, { timeoutMs }: Limit = {}): Promise<CloudAnswer> =>
    readAnswer(await ask(route, { method, json, ...within(timeoutMs) })),
  async upload(route: string, bytes: Uint8Array, type: string): Promise<CloudAnswer> {
    const body = bytes as Uint8Array<ArrayBuffer>
    const limits = within(REQUEST_MS + sendingMs(bytes))
    return readAnswer(await ask(route, { method: 'POST', body, headers: { 'content-type': type }, ...limits }))
  },
  /** The answer unread, for a download of any size: only a silence ends it. */
  fetch: (
    route: string,
    { timeoutMs = REQUEST_MS, ...init }: RequestInit & Limit & Pick<Sending, 'wholeMs'> = {},
  ): Promise<Response> => ask(route, { ...init, silenceMs: timeoutMs }),
  async close() {},
})

const unreached = () => Object.assign(new Error('The server did not answer.'), { code: 'unreachable' })
