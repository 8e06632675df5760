import { closeSync, constants, fstatSync, mkdirSync, openSync, readSync, renameSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import * as v from 'valibot'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { tryJson } from '../../ground/try-json.ts'

/** Of each of the two files. */
const KEEP = 500
const LISTED = 100
/** Whoever works here could make the file longer than it ever gets by itself. */
const READ_MOST = 4 * 1024 * 1024

/** What a place did here, or was refused. Neither contents nor what was typed is ever in it. */
export interface Activity {
  readonly place: Pick<RemoteEntry, 'name' | 'origin'>
  readonly action: string
  /** What it was done to. */
  readonly detail: string
  readonly ok: boolean
  /** Why not. */
  readonly error?: string | undefined
}

const oneLine = (most: number) =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not stand in a line.
  v.transform((given: string) => given.replace(/[\0-\x1f\x7f]+/g, ' ').slice(0, most))
const text = (most: number) => v.pipe(v.fallback(v.string(), ''), oneLine(most))
/** For what is written as well as for what is read: who works here could have changed the file. */
const entry = v.object({
  at: v.number(),
  server: text(120),
  origin: text(300),
  action: v.pipe(v.string(), oneLine(40)),
  detail: text(300),
  ok: v.fallback(v.boolean(), false),
  error: v.optional(text(200)),
})
export type ActivityEntry = v.InferOutput<typeof entry>

/** This computer's own record of all that places did here: two files, the older of which makes way. */
export function createActivityLog({
  path,
  now = Date.now,
  keep = KEEP,
}: {
  path: string
  now?: () => number
  keep?: number
}) {
  const older = `${path}.1`
  /** Lines of the file, until a write fails. */
  let lines: number | undefined

  function write(line: string) {
    mkdirSync(dirname(path), { recursive: true })
    lines ??= linesOf(path).length
    if (lines >= keep) {
      renameSync(path, older)
      lines = 0
    }
    const { O_WRONLY, O_APPEND, O_CREAT } = constants
    withFile(path, O_WRONLY | O_APPEND | O_CREAT, (file) => writeSync(file, line))
    lines += 1
  }

  return {
    /** Never fails: a full disk holds up no job, and no pause. */
    record({ place, action, detail, ok, error }: Activity) {
      const { name: server, origin } = place
      const made = v.parse(entry, { at: now(), server, origin, action, detail, ok, ...(!ok && { error: error ?? '' }) })
      try {
        write(`${JSON.stringify(made)}\n`)
      } catch {
        lines = undefined
      }
    },
    /** The newest first; of one place alone by its address. */
    list(limit = LISTED, origin?: string): ActivityEntry[] {
      const most = Number.isSafeInteger(limit) && limit > 0 ? Math.min(limit, 2 * keep) : LISTED
      const found: ActivityEntry[] = []
      for (const line of [...linesOf(older), ...linesOf(path)].reverse()) {
        if (found.length >= most) break
        const read = v.safeParse(entry, tryJson(line))
        if (read.success && (origin === undefined || read.output.origin === origin)) found.push(read.output)
      }
      return found
    },
  }
}
export type ActivityLog = ReturnType<typeof createActivityLog>

/** A lent command could have put a link there, or a pipe at which this would wait for ever. */
function withFile<Result>(path: string, flags: number, use: (file: number, size: number) => Result): Result {
  const { O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants
  const file = openSync(path, flags | O_NOFOLLOW | O_NONBLOCK, 0o600)
  try {
    const found = fstatSync(file)
    if (!found.isFile()) throw new Error('no ordinary file')
    return use(file, found.size)
  } finally {
    closeSync(file)
  }
}

/** None of what can't be read. */
function linesOf(path: string): string[] {
  try {
    return withFile(path, constants.O_RDONLY, (file, size) => {
      const bytes = Buffer.alloc(Math.min(size, READ_MOST))
      const read = readSync(file, bytes, 0, bytes.length, size - bytes.length)
      return bytes.toString('utf8', 0, read).split('\n').filter(Boolean)
    })
  } catch {
    return []
  }
}
