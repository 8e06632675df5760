import * as v from 'valibot'
import { cleaner, fittingEntries, lenient, withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { botId, botLook, sectionName } from './bot-rows.ts'
import { isServerKey, type OwnServer, type PlaceBotRow, type ServerKey } from './listed-bots.ts'
import { identity } from './who-answers.ts'

const MAX_BOTS = 500
const MAX_NAME = 80
/** The time of the last answer is written again only once it is so much newer: the file would change every minute. */
const SEEN_EVERY_MS = 600_000
const LOOKS = ['color', 'mascotBody', 'mascotFaceColor', 'mascotBodyColor', 'mascotMaterial'] as const

const name = v.pipe(
  v.string(),
  v.trim(),
  v.nonEmpty(),
  v.transform((text) => text.slice(0, MAX_NAME)),
)
const bot = v.pipe(
  v.object({
    id: botId,
    threadId: botId,
    name,
    look: v.fallback(v.pipe(v.object(v.entriesFromList(LOOKS, botLook)), v.transform(withoutMissing)), {}),
    section: lenient(sectionName),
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

  function change(next: Omit<Document, 'v'>) {
    held = { v: 1, ...next }
    const text = JSON.stringify(held)
    if (text === written) return
    try {
      file.write(held)
      written = text
    } catch (error) {
      log(`own places: could not keep what the places gave last (${reasonOf(error)})`)
    }
  }

  return {
    /** Who was first at a saved server. */
    pin: (id: string): string | undefined => current().pins[id],
    /** Whoever proves to be the person's there next is the first again. */
    unpin(id: string) {
      const { pins, seen } = current()
      const { [id]: _, ...others } = pins
      change({ pins: others, seen })
    },
    pins: () => Object.values(current().pins).filter((pin) => pin !== undefined),
    of: (account: string, key: ServerKey): KeptServer | undefined => current().seen[account]?.[key],
    /** Keeps what all saved servers are known by after a look, and what this account's gave. */
    keep({
      answered,
      account,
      servers,
      gone,
    }: {
      /** By the id of each saved server, who has proved to be the person's there now. */
      answered: ReadonlyMap<string, string | undefined>
      account: string
      servers: readonly OwnServer[]
      /** Not the person's any more, whichever account asks. */
      gone: (key: ServerKey) => boolean
    }) {
      const { pins, seen } = current()
      const pinned = [...answered].flatMap(([id, now]) => {
        const pin = pins[id] ?? now
        return pin ? [[id, pin]] : []
      })
      const others = Object.entries(seen)
        .filter(([owner]) => owner !== account)
        .map(([owner, kept = {}]) => [owner, withoutKeys(kept, gone)])
      const mine = servers.map((server) => [server.key, renewed(seen[account]?.[server.key], keptOf(server))])
      if (mine.length > 0) others.push([account, Object.fromEntries(mine)])
      change({ pins: Object.fromEntries(pinned), seen: Object.fromEntries(others) })
    },
    forget(account: string) {
      const { pins, seen } = current()
      const { [account]: mine, ...others } = seen
      if (mine) change({ pins, seen: others })
    },
  }
}

const withoutKeys = (kept: { readonly [key in ServerKey]?: KeptServer }, gone: (key: ServerKey) => boolean) =>
  Object.fromEntries(Object.entries(kept).filter(([key]) => !gone(key as ServerKey)))

/** The same bots with a slightly newer time are no news. */
function renewed(kept: KeptServer | undefined, now: KeptServer): KeptServer {
  const isNews = !kept || JSON.stringify({ ...kept, lastSeenAt: now.lastSeenAt }) !== JSON.stringify(now)
  return isNews || (now.lastSeenAt ?? 0) - (kept.lastSeenAt ?? 0) >= SEEN_EVERY_MS ? now : kept
}

function keptOf({ name, kind, lastSeenAt, bots }: OwnServer): KeptServer {
  const kept = bots.slice(0, MAX_BOTS).map(({ id, threadId, name, section, ...row }) => ({
    ...{ id, threadId, name },
    look: Object.fromEntries(LOOKS.flatMap((part) => (row[part] ? [[part, row[part]]] : []))),
    ...(section && { section }),
  }))
  return { name, kind, lastSeenAt, bots: kept }
}

export const rowsOf = (key: ServerKey, { bots }: KeptServer): PlaceBotRow[] =>
  bots.map(({ look, ...bot }) => ({ home: key, ...bot, ...look }))
