import * as v from 'valibot'
import { listOf, whole } from '../../cloud/clouds/forms.ts'
import { lenient } from '../../ground/forms.ts'
import { unusable } from './outcome.ts'
import type { Pass } from './pass.ts'
import { answered } from './patience.ts'

export const FILES_ROUTE = '/api/cloud-send/files'
const LISTING_MS = 120_000
const LISTING_MAX_MS = 1_800_000
/** A server may have to read every byte that it lists. */
const BYTES_PER_MS = 20_000

const BOT_FILE = /^(?:workspaces\/([\w-]{1,128})|task-workspaces\/([\w-]{1,128})\/[\w-]{1,200})\/([^\0]+)$/

/**
 * The bot whose file it is. Whoever lists it may have made it up: one that leads out of the bot's folder, on whichever
 * system, is nobody's.
 */
export function fileBot(path: string): string | undefined {
  const [, own, tasks, rest] = BOT_FILE.exec(path) ?? []
  const isIts = rest !== undefined && [...rest].length <= 3_800 && !rest.split(/[\\/]/).includes('..')
  return isIts ? (own ?? tasks) : undefined
}

const size = whole(0, Number.MAX_SAFE_INTEGER)
const botFile = v.object({
  path: v.pipe(
    v.string(),
    v.check((path) => fileBot(path) !== undefined),
  ),
  size,
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
})
/** One of the bots' files, as its server lists it. */
export type BotFile = v.InferOutput<typeof botFile>

const listing = v.object({
  files: v.fallback(listOf(botFile, Number.POSITIVE_INFINITY), []),
  space: lenient(v.object({ freeBytes: size, volumeBytes: lenient(size) })),
})
export const readFiles = (value: unknown) => v.parse(v.fallback(listing, { files: [], space: undefined }), value)

/** How many bytes each bot's files have, in the order in which the bots appear. */
export function bytesByBot(files: readonly Pick<BotFile, 'path' | 'size'>[]): Map<string, number> {
  const bytes = new Map<string, number>()
  for (const { path, size } of files) {
    const bot = fileBot(path)
    if (bot !== undefined) bytes.set(bot, (bytes.get(bot) ?? 0) + size)
  }
  return bytes
}

/** What a Cloud holds of one bot's files. A whole workspace would take it longer than any request may last. */
export async function filesThere(
  { session, scoped }: Pick<Pass, 'session' | 'scoped'>,
  bot: string | undefined,
  bytes: number,
) {
  const route = scoped(FILES_ROUTE)
  const timeoutMs = Math.min(LISTING_MS + Math.round(bytes / BYTES_PER_MS), LISTING_MAX_MS)
  const one = route === FILES_ROUTE && bot !== undefined ? `${route}?bot=${bot}` : route
  const answer = await session.call('GET', one, undefined, { timeoutMs })
  return readFiles(answered(answer, 'My Cloud did not list its files.', unusable).body)
}
