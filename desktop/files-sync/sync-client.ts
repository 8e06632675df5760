import { closeSync, lstatSync, openSync, readSync, rmSync, statSync, writeSync } from 'node:fs'
import * as v from 'valibot'
import { CloudAsleepError } from '../cloud/clouds/power-gate.ts'
import { BACKGROUND_HEADERS } from '../ground/background-headers.ts'
import { anyList, cleaner, fittingItems, isRecord, lenient } from '../ground/forms.ts'
import { type Fetch, readJson, type Sending, send } from '../ground/requests.ts'
import { CHUNK_BYTES, MIN_CHUNK_BYTES } from './rules.ts'

const REQUEST_MS = 60_000
/** A line that is slower than this gets a file no further. In bytes a millisecond. */
const SLOWEST = 32
const PART_MS = 30_000
const POLL_SPARE_MS = 15_000
/** The list of a folder with a million files comes to this. */
const LIST_MAX_BYTES = 2 ** 28
/** So often in a row a part may bring an upload no further. */
const VAIN_PARTS = 5

/** My Cloud doesn't know the window any more. */
export class SyncAuthError extends Error {
  override readonly name = 'SyncAuthError'
  constructor() {
    super('Sign in to My Cloud again.')
  }
}

/** My Cloud refused something. */
export class SyncHttpError extends Error {
  override readonly name = 'SyncHttpError'
  readonly status: number
  /** What it said, read as JSON. */
  readonly body: unknown
  constructor(status: number, body: unknown = null) {
    const { error } = Object(body)
    super(typeof error === 'string' ? error : `My Cloud answered ${status}`)
    this.status = status
    this.body = body
  }
}

/** Nobody answered, not in time, or nobody waits any more. */
export class NoAnswerError extends Error {
  override readonly name = 'NoAnswerError'
}

/** Whether this keeps everything else from My Cloud as well. Any other failure is one file's or one folder's. */
export const passStopper = (failure: unknown): boolean =>
  [SyncAuthError, CloudAsleepError, NoAnswerError].some((kind) => failure instanceof kind)

const tooSlow = (cause: unknown) =>
  new Error('The connection to My Cloud is too slow for this file right now; it will carry on next time.', { cause })
const changed = () => new Error('The file changed while it was being sent.')
export const notUnderstood = () => new Error('My Cloud gave an answer this app does not understand.')

const count = v.pipe(v.number(), v.integer(), v.minValue(0))
/** One that is missing is no empty list: everything would seem to be gone. */
function listOf<Form extends v.GenericSchema>(form: Form) {
  const fitting = fittingItems(form)
  return v.pipe(
    anyList,
    v.transform((given) => v.parse(fitting, given)),
  )
}
const file = v.object({
  path: v.string(),
  size: count,
  mtimeMs: v.number(),
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
})
/** A folder that a computer shares, or the work of one conversation of a bot. */
const folder = v.object({
  id: v.pipe(v.string(), v.regex(/^[\w-]{1,200}$/)),
  kind: v.picklist(['pc', 'bot']),
  cloning: lenient(v.boolean()),
  staged: lenient(count),
  botId: lenient(v.string()),
  threadId: lenient(v.string()),
  newestMs: lenient(v.number()),
})
const summary = v.object({
  folders: listOf(folder),
  disk: v.object({ totalBytes: count, freeBytes: count, syncedBytes: v.fallback(v.optional(count, 0), 0) }),
  lentCopies: v.fallback(v.optional(v.literal(true)), undefined),
})
const current = v.nullable(file)
const opResult = v.union([v.object({ ok: v.literal(true) }), v.object({ conflict: v.literal(true), current })])
const begun = v.object({ uploadId: v.pipe(v.string(), v.nonEmpty()), received: count })
const bots = v.object({
  bots: fittingItems(
    v.object({
      id: v.string(),
      name: v.string(),
      tasks: fittingItems(v.object({ threadId: v.string(), title: lenient(v.string()) })),
    }),
  ),
  groups: fittingItems(v.looseObject({})),
})
const staged = v.object({ id: v.string(), path: v.string(), sha256: v.string(), baseSha256: v.nullable(v.string()) })

/** What a bot did in the copy of a lent folder. `baseSha256`: what it read before; null where it made the file. */
export type StagedChange = v.InferOutput<typeof staged>
export type SyncFileRecord = v.InferOutput<typeof file>
export type SyncFolderRecord = v.InferOutput<typeof folder>
export type SyncSummary = v.InferOutput<typeof summary>
export type ListedBots = v.InferOutput<typeof bots>['bots']

type UploadOutcome =
  | { readonly ok: true }
  /** There is no room for it. */
  | { readonly full: true; readonly neededBytes?: number; readonly freeBytes?: number }
  /** Another version is there by now; none where it was removed. */
  | { readonly conflict: true; readonly current: SyncFileRecord | null }
  /** It has had its turn. What arrived counts the next time. */
  | { readonly paused: true }

/** A file as it was listed. */
interface Sent {
  readonly folderId: string
  readonly path: string
  readonly file: string
  readonly size: number
  readonly mtimeMs: number
  readonly sha256: string
  /** What it takes the place of; null where My Cloud has no such file. */
  readonly baseSha256: string | null
  /** Whether it may go on after a part. */
  readonly goesOn?: () => boolean
}

export type SyncClient = ReturnType<typeof createSyncClient>

/**
 * The only road of shared files to My Cloud and back, with the window's sign-in there. `fetch` says when My Cloud sleeps.
 * Parts become smaller as long as a line or a proxy asks for that, for all files together.
 */
export function createSyncClient({
  origin,
  fetch,
  chunkBytes = CHUNK_BYTES,
  minChunkBytes = MIN_CHUNK_BYTES,
}: {
  origin: string
  fetch: Fetch
  chunkBytes?: number
  minChunkBytes?: number
}) {
  let partBytes = chunkBytes
  const shrink = () => {
    partBytes = Math.max(minChunkBytes, Math.floor(partBytes / 2))
  }
  const inFolder = (id: string, rest = '') => `/api/sync/folders/${encodeURIComponent(id)}${rest}`

  async function request(method: string, path: string, { headers, ...wish }: Wish = {}) {
    const limits = { wholeMs: REQUEST_MS, ...wish }
    const answer = await heard(
      send(origin + path, {
        fetch,
        method,
        headers: { origin, ...BACKGROUND_HEADERS, ...headers },
        credentials: 'include',
        silenceMs: limits.wholeMs ?? REQUEST_MS,
        ...limits,
      }),
    )
    if (answer.status !== 401 && answer.status !== 403) return answer
    void answer.body?.cancel().catch(() => {})
    throw new SyncAuthError()
  }

  /** What My Cloud says, in this form. A page that somebody in between sends is no empty list. */
  async function ask<Form extends v.GenericSchema>(form: Form, method: string, path: string, wish?: Wish) {
    const answer = await request(method, path, wish)
    const body = await jsonOf(answer)
    if (!answer.ok) throw new SyncHttpError(answer.status, body)
    const read = cleaner(form)(body)
    if (read === undefined) throw notUnderstood()
    return read
  }
  /** Nothing is read from the answer. */
  const tell = (method: string, path: string, json?: unknown) => ask(v.unknown(), method, path, { json })

  return {
    summary: () => ask(summary, 'GET', '/api/sync'),
    register: async (input: object) =>
      (await ask(v.object({ folder }), 'POST', '/api/sync/folders', { json: input })).folder,
    unregister: (id: string, keepCloudCopy: boolean) =>
      tell('DELETE', inFolder(id, `?keepCloudCopy=${keepCloudCopy ? 1 : 0}`)),
    files: async (id: string) => (await ask(v.object({ files: listOf(file) }), 'GET', inFolder(id, '/files'))).files,
    /** Waits there until something changes. */
    changes: (cursor: number, waitMs: number, signal: AbortSignal) =>
      ask(
        v.object({ cursor: v.number(), folderIds: v.array(v.string()) }),
        'GET',
        `/api/sync/changes?cursor=${cursor}&waitMs=${waitMs}`,
        { wholeMs: waitMs + POLL_SPARE_MS, signal },
      ),
    ops: async (id: string, ops: readonly { op: 'delete'; path: string; baseSha256: string }[]) =>
      (
        await ask(v.object({ results: v.array(v.unknown()) }), 'POST', inFolder(id, '/ops'), { json: { ops } })
      ).results.map(cleaner(opResult)),
    trash: async () => (await ask(v.object({ entries: v.array(v.unknown()) }), 'GET', '/api/sync/trash')).entries,
    restore: (entryId: string) => tell('POST', '/api/sync/trash/restore', { entryId }),
    bots: async () => ask(bots, 'GET', '/api/bots?messages=0'),

    // The copies of folders that bots use here.
    lent: (report: object) => tell('POST', '/api/sync/lent', report),
    synced: (id: string) => tell('POST', inFolder(id, '/synced'), {}),
    staged: async (id: string) =>
      (await ask(v.object({ staged: fittingItems(staged) }), 'GET', inFolder(id, '/staged'))).staged,
    stagedDone: (id: string, changeId: string, sha256: string) =>
      tell('POST', inFolder(id, `/staged/${encodeURIComponent(changeId)}`), { sha256 }),
    /** Writes a bot's version into a file that was made for it, however long that takes. False where it doesn't fit there. */
    async stagedFile(id: string, changeId: string, half: string, fits: (bytes: number) => boolean): Promise<boolean> {
      try {
        const path = inFolder(id, `/staged/${encodeURIComponent(changeId)}`)
        const answer = await request('GET', path, { wholeMs: undefined, silenceMs: REQUEST_MS })
        if (!answer.ok || fits(Number(answer.headers.get('content-length')))) return await write(answer, half, 'r+')
        void answer.body?.cancel().catch(() => {})
        return false
      } catch (error) {
        throw isTimeout(error) ? tooSlow(error) : error
      }
    },

    async upload({ folderId, path, file, size, mtimeMs, sha256, baseSha256, goesOn }: Sent): Promise<UploadOutcome> {
      const json = { path, size, sha256, baseSha256 }
      const start = await ask(begun, 'POST', inFolder(folderId, '/uploads'), { json }).catch(ifFull)
      if ('full' in start) return start
      const to = `/api/sync/uploads/${start.uploadId}`
      if (!(await sendParts(to, { file, size, from: start.received, goesOn }))) return { paused: true }
      const now = lstatSync(file, { throwIfNoEntry: false })
      if (now?.size !== size || now.mtimeMs !== mtimeMs) throw changed()
      return tell('POST', `${to}/commit`).then(
        () => ({ ok: true }) as const,
        (error) => {
          const { status, body } = Object(error)
          const other = status === 409 && isRecord(body) && 'current' in body
          if (!other) throw error
          return { conflict: true, current: cleaner(current)(body.current) ?? null }
        },
      )
    },

    /**
     * Brings a file down into a temporary one, or what is missing of it. Answers the hash that My Cloud gave along, and
     * whether it all came.
     */
    async download(
      { folderId, path, size = 0 }: { readonly folderId: string; readonly path: string; readonly size?: number },
      temporary: string,
      goesOn?: () => boolean,
    ): Promise<{ readonly sha256: string | null; readonly paused?: true }> {
      let have = statSync(temporary, { throwIfNoEntry: false })?.size ?? 0
      if (have > size) {
        // It was begun when there was more of it.
        rmSync(temporary)
        have = 0
      }
      if (have > 0 && have === size) return { sha256: null }
      const left = size - have
      try {
        const answer = await request('GET', inFolder(folderId, `/file?path=${encodeURIComponent(path)}`), {
          headers: { accept: '*/*', ...(have > 0 && { range: `bytes=${have}-` }) },
          wholeMs: REQUEST_MS + Math.ceil(left / SLOWEST),
          silenceMs: REQUEST_MS,
        })
        const whole = await write(answer, temporary, answer.status === 206 ? 'a' : 'w', goesOn)
        return { sha256: answer.headers.get('x-kiv-sha256'), ...(!whole && { paused: true }) }
      } catch (error) {
        throw isTimeout(error) ? tooSlow(error) : error
      }
    },
  }

  /** True once all of a file is there, false when it has had its turn. */
  async function sendParts(
    to: string,
    { file, size, from, goesOn = () => true }: Pick<Sent, 'file' | 'size' | 'goesOn'> & { readonly from: number },
  ): Promise<boolean> {
    const opened = openSync(file, 'r')
    try {
      let vain = 0
      for (let at = from; at < size; ) {
        if (!goesOn()) return false
        const part = readPart(opened, at, Math.min(partBytes, size - at))
        const received = await sendPart(to, at, part)
        if (received === undefined) continue
        vain = received > at ? 0 : vain + 1
        if (vain === VAIN_PARTS) throw notUnderstood()
        at = received
      }
      return true
    } finally {
      closeSync(opened)
    }
  }

  /** How much of the file is there then; nothing where the part was too big for the line. */
  async function sendPart(to: string, at: number, part: Uint8Array<ArrayBuffer>): Promise<number | undefined> {
    const canShrink = partBytes > minChunkBytes
    try {
      const answer = await request('PUT', `${to}?offset=${at}`, {
        headers: { 'content-type': 'application/octet-stream' },
        body: part,
        wholeMs: PART_MS + Math.ceil(part.length / SLOWEST),
      })
      const body = await jsonOf(answer)
      if (answer.status === 413 && canShrink) return void shrink()
      const received = cleaner(v.object({ received: count }))(body)?.received
      if (!answer.ok && !(answer.status === 409 && received !== undefined)) throw new SyncHttpError(answer.status, body)
      if (received === undefined) throw notUnderstood()
      return received
    } catch (error) {
      if (!isTimeout(error)) throw error
      if (!canShrink) throw tooSlow(error)
      return void shrink()
    }
  }
}

type Wish = Pick<Sending, 'headers' | 'json' | 'wholeMs' | 'silenceMs' | 'signal' | 'body'>

/** A failure on the way is told apart from everything that My Cloud says. */
async function heard<Answer>(answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer
  } catch (error) {
    if (error instanceof CloudAsleepError) throw error
    throw new NoAnswerError((error as Error).message, { cause: error })
  }
}

const isTimeout = (error: unknown) => error instanceof NoAnswerError && Object(error.cause).name === 'TimeoutError'

async function jsonOf(answer: Response): Promise<unknown> {
  const read = await heard(readJson(answer, LIST_MAX_BYTES))
  return typeof read === 'string' ? null : read.json
}

function ifFull(error: unknown): { full: true; neededBytes?: number; freeBytes?: number } {
  if (!(error instanceof SyncHttpError) || error.status !== 507) throw error
  const { neededBytes, freeBytes } = Object(error.body)
  return { full: true, neededBytes, freeBytes }
}

function readPart(file: number, from: number, length: number): Uint8Array<ArrayBuffer> {
  const part = Buffer.alloc(length)
  for (let filled = 0; filled < length; ) {
    const read = readSync(file, part, filled, length - filled, from + filled)
    if (read === 0) throw changed()
    filled += read
  }
  return part
}

/** Writes a file as it arrives. False when it has had its turn before all of it came. */
async function write(answer: Response, to: string, how: 'a' | 'w' | 'r+', goesOn: () => boolean = () => true) {
  if (!answer.ok) throw new SyncHttpError(answer.status, await jsonOf(answer))
  const opened = openSync(to, how, 0o600)
  const reader = answer.body?.getReader()
  try {
    while (reader) {
      const { done, value } = await heard(reader.read())
      if (done) break
      for (let written = 0; written < value.length; ) written += writeSync(opened, value, written)
      if (goesOn()) continue
      reader.cancel().catch(() => {})
      return false
    }
    return true
  } finally {
    closeSync(opened)
  }
}
