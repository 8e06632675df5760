import * as v from 'valibot'
import { cleaner, fittingEntries, lenient, withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isServerKey, type OwnServer, type PlaceBotRow, type ServerKey } from './listed-bots.ts'
import { identity } from './who-answers.ts'

const MAX_BOTS = 500
const MAX_NAME = 80
const LOOKS = ['color', 'mascotBody', 'mascotFaceColor', 'mascotBodyColor', 'mascotMaterial'] as const

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const name = v.pipe(
  v.string(),
  v.trim(),
  v.nonEmpty(),
  v.transform((text) => text.slice(0, MAX_NAME)),
)
const look = lenient(v.pipe(v.string(), v.regex(/^[\w#(),.% -]{1,64}$/)))
const bot = v.pipe(
  v.object({
    id,
    threadId: id,
    name,
    look: v.fallback(v.pipe(v.object(v.entriesFromList(LOOKS, look)), v.transform(withoutMissing)), {}),
    section: lenient(v.pipe(v.string(), v.nonEmpty(), v.maxLength(60))),
  }),
  v.transform(withoutMissing),
)
const cleanBot = cleaner(bot)
const server = v.object({
  name: v.pipe(
    v.string(),
    v.transform((text) => text.slice(0, MAX_NAME)),
  ),
  kind: v.picklist(['own-server', 'home-computer']),
  lastSeenAt: v.fallback(v.nullable(v.pipe(v.number(), v.finite())), null),
  bots: v.pipe(
    v.fallback(v.array(v.unknown()), []),
    v.transform((bots) => bots.flatMap((one) => cleanBot(one) ?? []).slice(0, MAX_BOTS)),
  ),
})
const document = v.object({
  v: v.literal(1),
  /** Who was the first to prove to be the person's at each saved server. Nobody else ever takes its place. */
  pins: fittingEntries(identity),
  /** By account, then by server. */
  seen: fittingEntries(fittingEntries(server, isServerKey)),
})
type Document = v.InferOutput<typeof document>
/** What a server gave last, without a word of what was said there. */
export type KeptServer = v.InferOutput<typeof server>

/** Keeps what each server of the person's own gave last, for when it can't be reached. The file holds no address. */
export function createSeenServers({ file, log }: { file: JsonFile; log: Log }) {
  let held: Document | undefined
  let written = ''

  /** Read once, and only when somebody asks. */
  function current(): Document {
    if (held) return held
    held = { v: 1, pins: {}, seen: {} }
    try {
      held = v.parse(document, file.read())
    } catch {
      // None, or one that can't be read: the servers tell it anew.
    }
    written = JSON.stringify(held)
    return held
  }

  return {
    current,
    change(next: Omit<Document, 'v'>) {
      held = { v: 1, ...next }
      const text = JSON.stringify(held)
      if (text === written) return
      try {
        file.write(held)
        written = text
      } catch (error) {
        log(`own places: could not keep what the places gave last (${reasonOf(error)})`)
      }
    },
  }
}

export function keptOf({ name, kind, lastSeenAt, bots }: Omit<OwnServer, 'key' | 'environmentId'>): KeptServer {
  const kept = bots.slice(0, MAX_BOTS).map(({ id, threadId, name, section, ...row }) => ({
    ...{ id, threadId, name },
    look: Object.fromEntries(LOOKS.flatMap((part) => (row[part] ? [[part, row[part]]] : []))),
    ...(section && { section }),
  }))
  return { name, kind, lastSeenAt, bots: kept }
}

export const rowsOf = (key: ServerKey, { bots }: KeptServer): PlaceBotRow[] =>
  bots.map(({ look, ...bot }) => ({ home: key, ...bot, ...look }))
