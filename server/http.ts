import { readdirSync } from 'node:fs'
import type { IncomingHttpHeaders } from 'node:http'
import type { Readable } from 'node:stream'
import * as v from 'valibot'
import type { Clock } from './clock.ts'
import { wait } from './clock.ts'
import type { Control, Wish } from './control.ts'
import { type Caller, type Incoming, NOBODY, type Role } from './incoming.ts'
import { isNoRoom, whyNoRoom } from './no-room.ts'

export { type Caller, type Incoming, NOBODY, type Role } from './incoming.ts'

/**
 * The frame of every server on this side. A route is a row, and each area has a file of rows:
 *
 *     export const rows: Rows<Place> = ({ bots }) => [
 *       row({ at: 'GET /api/bots/:id', who: ['owner', 'member'], answer: ({ path }) => bots.find(path.id) }),
 *       row({
 *         at: 'POST /api/bots',
 *         who: ['owner'],
 *         body: v.object({ name: v.string() }),
 *         answer: ({ body }) => (bots.full() ? refused(409, 'there is no room for another bot') : bots.add(body.name)),
 *       }),
 *     ]
 *
 * A new file in `place/rows/` or `hosted/rows/` is found by itself. `body` is a form for JSON, 'bytes', 'stream' for what
 * is too big to be held in memory, or left out for a row that reads none. What a row answers is sent as JSON; `answered`,
 * `refused`, `sentBytes` and `pageFile` say more. A form that doesn't fit becomes a 400, and a full disk a 507. `:name`
 * stands for one part of the path, `*` for all that follows.
 */
export function row<const Body extends BodyForm = undefined>(given: {
  readonly at: string
  readonly who: 'anybody' | readonly Role[]
  readonly body?: Body
  answer(asked: Asked<Body>): unknown
}): Row {
  return given as Row
}

type BodyForm = v.GenericSchema | 'bytes' | 'stream' | undefined
type Read<Body> = Body extends v.GenericSchema
  ? v.InferOutput<Body>
  : Body extends 'bytes'
    ? Buffer
    : Body extends 'stream'
      ? AsyncIterable<Uint8Array>
      : undefined

export interface Row {
  readonly at: string
  readonly who: 'anybody' | readonly Role[]
  readonly body?: BodyForm
  answer(asked: Asked<BodyForm>): unknown
}
export type Rows<Server> = (server: Server) => readonly Row[]

export interface Asked<Body = undefined> {
  /** The path's named parts; what `*` stands for is under `rest`. */
  readonly path: Readonly<Record<string, string>>
  readonly query: URLSearchParams
  readonly headers: IncomingHttpHeaders
  readonly from?: Incoming['from']
  readonly body: Read<Body>
  readonly caller: Caller
  /** Fires when nobody waits for the answer any more. */
  readonly gone: AbortSignal
}

export class Answer {
  readonly status: number
  readonly headers: Readonly<Record<string, string | string[]>>
  readonly body: string | Uint8Array | Readable
  /** An answer that never arrives, or only its first half. */
  readonly fate: 'whole' | 'lost' | 'cut'

  constructor({ status = 200, headers = {}, body = '', fate = 'whole' }: Partial<Answer>) {
    this.status = status
    this.headers = headers
    this.body = body
    this.fate = fate
  }
}

/** JSON with a status or headers of its own. */
export const answered = (
  value: unknown,
  { status = 200, headers = {} }: { status?: number; headers?: Record<string, string | string[]> } = {},
) =>
  new Answer({
    status,
    headers: { 'content-type': 'application/json', 'cache-control': 'no-store', ...headers },
    body: JSON.stringify(value ?? {}),
  })

/** A refusal is a status and one sentence; `more` can name a translation (`errorKey`) or say what stands in the way. */
export const refused = (status: number, error: string, more: object = {}, headers: Record<string, string> = {}) =>
  answered({ error, ...more }, { status, headers })

export const sentBytes = (body: Uint8Array | Readable, type: string, headers: Record<string, string> = {}) =>
  new Answer({ body, headers: { 'content-type': type, 'cache-control': 'no-store', ...headers } })

export const redirected = (to: string) => new Answer({ status: 302, headers: { location: to } })

/** Every area's rows: those of each file in a folder. */
export async function rowsIn<Server>(folder: URL, server: Server): Promise<readonly Row[]> {
  const areas = await areasIn<Server>(folder)
  return areas.flatMap(({ rows }) => rows(server))
}

export function areasIn<Server>(folder: URL): Promise<{ rows: Rows<Server> }[]> {
  // In the server's package they are plain JavaScript.
  const files = readdirSync(folder).filter((name) => /(?<!\.test)\.[jt]s$/.test(name))
  return Promise.all(files.map((name) => import(new URL(name, folder).href)))
}

interface HandlerNeeds {
  readonly rows: readonly Row[]
  /** Who signed a request. An `Answer` refuses it, whatever it asks. */
  identify(request: Incoming): Caller | Answer
  readonly control: Control
  readonly clock: Clock
  /** The machine under it, which may have to wake before anybody reads a request. */
  readonly power?: { state(): string; meet(headers: IncomingHttpHeaders): Promise<Answer | undefined> } | undefined
  /** For the wish of a server that starts again in the middle of its work. */
  restart(): void
}
export type Handler = (request: Incoming) => Promise<Answer>

/** Answers requests by the rows, unless a test wishes otherwise. */
export function createHandler({ rows, identify, control, clock, power, restart }: HandlerNeeds): Handler {
  const find = routes(rows)

  return async (request) => {
    const signed = identify(request)
    const caller = signed instanceof Answer ? NOBODY : signed
    const url = URL.parse(request.url, 'http://server') ?? new URL('http://server/')
    const wish = control.wishFor(`${request.method} ${url.pathname}`)
    control.asked(request, caller, { wish, power: power?.state() })

    const asleep = await power?.meet(request.headers)
    if (asleep) return asleep
    if (wish?.after) await wait(clock, wish.after)
    if (wish?.kill) process.kill(wish.kill, 'SIGKILL')
    const instead = wish && (await inPlaceOf(wish, request.gone))
    if (instead) return instead

    const answer = signed instanceof Answer ? signed : await answerBy(url, caller, request)
    if (wish?.fate === 'restart') restart()
    return wish?.fate ? new Answer({ ...answer, fate: wish.fate === 'cut' ? 'cut' : 'lost' }) : answer
  }

  async function answerBy(url: URL, caller: Caller, request: Incoming): Promise<Answer> {
    const found = find(request.method, url.pathname)
    if (!found) return refused(404, 'there is no such thing here')
    const { who } = found.row
    if (who !== 'anybody' && caller.role === 'nobody') return refused(401, 'sign in first')
    if (who !== 'anybody' && !who.includes(caller.role as Role)) return refused(403, 'this isn’t yours to do')
    try {
      const { headers, from, gone } = request
      const body = await read(request.body, found.row.body, caller.role === 'nobody' ? MOST_OF_NOBODY : MOST_BYTES)
      const asked = { path: found.path, query: url.searchParams, headers, from, body, caller, gone }
      const answer = await found.row.answer(asked as Asked<BodyForm>)
      return answer instanceof Answer ? answer : answered(answer)
    } catch (error) {
      // Its caller called it off: nobody waits for an answer, and nothing failed.
      return request.gone.aborted ? new Answer({ fate: 'lost' }) : failed(error as NodeJS.ErrnoException)
    }
  }
}

/**
 * Answers what may change something only once it is on the disk: whoever hears the answer lets go of what they sent, such
 * as a message, a code that works once, or a bot that has moved.
 */
export const onceSettled =
  (handle: Handler, settled: () => Promise<void>): Handler =>
  async (request) => {
    const answer = await handle(request)
    if (request.method === 'GET') return answer
    return settled().then(() => answer, failed)
  }

/** What a test wishes in place of the server's own answer, before anything takes effect. */
export async function inPlaceOf({ fate, answer }: Wish, gone: AbortSignal): Promise<Answer | undefined> {
  if (fate === 'never') {
    if (!gone.aborted) await new Promise((done) => gone.addEventListener('abort', done, { once: true }))
    return new Answer({ fate: 'lost' })
  }
  if (!answer) return undefined
  if ('redirect' in answer) return redirected(answer.redirect)
  if ('proxy' in answer) {
    const headers = { 'content-type': 'text/html' }
    return new Answer({ status: answer.proxy, headers, body: '<!doctype html><title>Proxy</title><h1>No answer</h1>' })
  }
  return answered(answer.body, answer)
}

/** A whole body is held in memory. */
const MOST_BYTES = 64 * 2 ** 20
/** Whoever isn't signed in has only a few words to say, and any program on this computer could fill its memory. */
const MOST_OF_NOBODY = 2 ** 16
/** What lies thousands of levels deep can be kept, but not listed together with everything else. */
const MOST_LEVELS = 500
/** Makes no lists of what it looks at: years of conversations pass here. */
function isDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (levels === 0) return true
  for (const name in value) if (isDeeper((value as Record<string, unknown>)[name], levels - 1)) return true
  return false
}

async function read(body: AsyncIterable<Uint8Array>, form: BodyForm, most: number): Promise<unknown> {
  if (!form) return undefined
  if (form === 'stream') return body
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    // Read to its end all the same: who is still sending hears no answer.
    if (size <= most) chunks.push(chunk)
  }
  if (size > most) throw Object.assign(new Error('the request is too big'), { code: 'EFBIG' })
  const bytes = Buffer.concat(chunks)
  if (form === 'bytes') return bytes
  const json = bytes.length ? JSON.parse(bytes.toString()) : {}
  if (isDeeper(json, MOST_LEVELS)) throw new SyntaxError('too many levels')
  return v.parse(form, json)
}

function failed(error: NodeJS.ErrnoException): Answer {
  if (error instanceof v.ValiError) {
    const [issue] = error.issues
    return refused(400, `${v.getDotPath(issue) ?? 'the request'}: ${issue.message}`)
  }
  if (error instanceof SyntaxError) return refused(400, 'the request is not valid JSON')
  if (error.code === 'EFBIG') return refused(413, 'the request is too big')
  if (isNoRoom(error)) return refused(507, whyNoRoom(error))
  console.error(error)
  return refused(500, 'the server failed at this')
}

function routes(rows: readonly Row[]) {
  const all = rows.map((row) => {
    const [method = '', path = ''] = row.at.split(' ')
    const names: string[] = []
    const pattern = path.replace(/[.]|:(\w+)|\*/g, (part, name = 'rest') => {
      if (part === '.') return '\\.'
      names.push(name)
      return part === '*' ? '(.*)' : '([^/]+)'
    })
    return { row, method, names, pattern: new RegExp(`^${pattern}$`) }
  })
  // A path that is written out goes before one with a gap in it, whichever file comes first; an open end comes last, and
  // the shortest such path at the very end.
  const openEnd = ({ row: { at } }: { row: Row }) => (at.endsWith('*') ? 1 / at.length : 0)
  all.sort((a, b) => openEnd(a) - openEnd(b) || a.names.length - b.names.length)

  return (method: string, path: string) => {
    for (const { row, names, pattern, ...route } of all) {
      const found = route.method === method && pattern.exec(path)
      if (found) return { row, path: Object.fromEntries(names.map((name, at) => [name, decode(found[at + 1])])) }
    }
    return undefined
  }
}

function decode(part = ''): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}
