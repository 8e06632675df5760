import { type Clock, realClock } from './clock.ts'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

const SILENCE_MS = 30_000
/** What servers have to say is small, and whoever stands in for one can send without end. */
const ANSWER_MAX_BYTES = 65_536

/** No redirect is followed and no cookie goes along, unless `redirect` and `credentials` say otherwise. */
export interface Sending extends RequestInit {
  /** A session's, which knows the person's proxy. Node.js's own for this computer's server, which needs none. */
  readonly fetch: Fetch
  /** Goes as the body. */
  readonly json?: unknown
  /** The longest that nothing may come or go. */
  readonly silenceMs?: number
  /** The longest that all of it may take, the answer's body included. Without it, there is no such limit. */
  readonly wholeMs?: number
  readonly clock?: Clock
}

/** What a slow line takes for these alone. A big picture goes for minutes, and would keep all else from moving, for good. */
export const sendingMs = (bytes: Uint8Array) => bytes.length / 50

/** How a question to a server ended. */
export type Answer =
  | (Answered & { readonly outcome: 'answer'; readonly json: unknown })
  /** Not the server's own word: the page of a proxy, a firewall or a hotel, whatever its status. */
  | (Answered & { readonly outcome: 'in-between'; readonly why: NoJson })
  | { readonly outcome: 'nothing'; readonly error: Error }

type Answered = Pick<Response, 'ok' | 'status' | 'headers'>
type NoJson = 'empty' | 'not JSON' | 'too large'

/** Asks a server for a small answer in JSON. Never fails. */
export async function ask(
  url: string,
  { maxBytes, ...sending }: Sending & { readonly maxBytes?: number },
): Promise<Answer> {
  try {
    const response = await send(url, sending)
    const { ok, status, headers } = response
    const read = await readJson(response, maxBytes)
    return typeof read === 'string'
      ? { outcome: 'in-between', why: read, ok, status, headers }
      : { outcome: 'answer', json: read.json, ok, status, headers }
  } catch (error) {
    return { outcome: 'nothing', error: error instanceof Error ? error : new Error(String(error)) }
  }
}

/** Reads an answer that must be small. Fails when it breaks off. */
export async function readJson(
  answer: Pick<Response, 'headers' | 'body'>,
  maxBytes = ANSWER_MAX_BYTES,
): Promise<{ readonly json: unknown } | NoJson> {
  const bytes = await readBytes(answer, maxBytes)
  if (!bytes) return 'too large'
  if (!bytes.length) return 'empty'
  if (isMostlyObjects(bytes)) return 'too large'
  try {
    return { json: JSON.parse(new TextDecoder().decode(bytes)) }
  } catch {
    return 'not JSON'
  }
}

/**
 * Read, an object takes twenty times the memory of its two signs, and long: who sends little else is out to keep the app
 * busy, or to end it.
 */
function isMostlyObjects(bytes: Uint8Array): boolean {
  const { length } = bytes
  if (length <= ANSWER_MAX_BYTES) return false
  let objects = 0
  for (let at = 0; at < length; at += 1) {
    if (bytes[at] === BRACE || bytes[at] === BRACKET) objects += 1
    else if (bytes[at] === QUOTE) {
      // What a text says doesn't count.
      for (at += 1; at < length && bytes[at] !== QUOTE; at += 1) if (bytes[at] === BACKSLASH) at += 1
    }
  }
  return objects * 8 > length
}
const [BRACE, BRACKET, QUOTE, BACKSLASH] = Buffer.from('{["\\')

/** Reads an answer to its end. Nothing where it is larger than this; fails when it breaks off. */
export async function readBytes(
  { headers, body }: Pick<Response, 'headers' | 'body'>,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (!body) return new Uint8Array()
  const reader = body.getReader()
  const chunks: Uint8Array[] = []
  let size = Number(headers.get('content-length')) > maxBytes ? Number.POSITIVE_INFINITY : 0
  while (size <= maxBytes) {
    const part = await reader.read()
    if (part.done) return Buffer.concat(chunks)
    chunks.push(part.value)
    size += part.value.byteLength
  }
  reader.cancel().catch(() => {}) // Not waited for: it may never settle.
  return undefined
}

/** Sends a request and answers as soon as the headers are there. The body may be of any size, and may break off. */
export async function send(
  url: string,
  { fetch, json, silenceMs = SILENCE_MS, wholeMs, clock = realClock, ...init }: Sending,
): Promise<Response> {
  const limits = startLimits({ silenceMs, wholeMs, clock, signal: init.signal })
  const headers = new Headers(init.headers)
  if (!headers.has('accept')) headers.set('accept', 'application/json')
  if (json !== undefined) headers.set('content-type', 'application/json')
  const given = json === undefined ? init.body : JSON.stringify(json)
  const response = await limits.hold(
    fetch(url, {
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      ...init,
      headers,
      ...(given instanceof ReadableStream ? { body: limits.watch(given), duplex: 'half' } : { body: given }),
      signal: limits.signal,
    }),
  )
  if (!response.body) {
    limits.done()
    return response
  }

  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>(
    {
      // Asked only when somebody reads: a slow reader is no silence of the server's.
      async pull(stream) {
        const { done, value } = await limits.hold(reader.read())
        if (!done) return stream.enqueue(value)
        limits.done()
        stream.close()
      },
      cancel(reason) {
        limits.done()
        return reader.cancel(reason)
      },
    },
    { highWaterMark: 0 },
  )
  return new Response(body, response)
}

/** Ends one request when nothing comes for too long, or when all of it takes too long. */
function startLimits({
  silenceMs,
  wholeMs,
  clock,
  signal,
}: Required<Pick<Sending, 'silenceMs' | 'clock'>> & Pick<Sending, 'wholeMs' | 'signal'>) {
  const ended = new AbortController()
  const endAfter = (ms: number, why: string) =>
    clock.after(ms, () => ended.abort(new DOMException(`${why} ${ms} ms`, 'TimeoutError')))
  const done = wholeMs === undefined ? () => {} : endAfter(wholeMs, 'not done within')
  let heard: (() => void) | undefined
  const listen = () => {
    heard?.()
    heard = endAfter(silenceMs, 'silent for')
  }

  return {
    signal: signal ? AbortSignal.any([signal, ended.signal]) : ended.signal,
    done,
    /** Waits for what the other side sends next. */
    async hold<Coming>(coming: Promise<Coming>): Promise<Coming> {
      listen()
      try {
        return await coming
      } catch (error) {
        done()
        throw error
      } finally {
        heard?.()
        heard = undefined
      }
    },
    /** While a body goes out, the other side has reason to be silent. */
    watch: (body: ReadableStream) =>
      body.pipeThrough(
        new TransformStream({
          transform(chunk, onward) {
            if (heard) listen()
            onward.enqueue(chunk)
          },
        }),
      ),
  }
}
