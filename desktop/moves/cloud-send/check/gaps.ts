import { fileBot } from '../bot-file.ts'
import { arrivals } from '../kept-both.ts'
import { aboutKind, EMPTY, itemKey, type SendKind } from '../kinds.ts'
import type { ChatCursor, SentPair } from '../send-record.ts'
import type { MoveManifest } from './manifest.ts'

/** What a Cloud lacks of all that a move carries, or holds short. */
export interface MoveGaps {
  readonly items: readonly { readonly key: string; readonly kind: SendKind; readonly label: string }[]
  readonly parts: readonly { readonly key: string; readonly label: string; readonly parts: readonly string[] }[]
  readonly memory: readonly { readonly bot: string; readonly path: string }[]
  readonly rooms: readonly { readonly id: string; readonly name: string }[]
  readonly connections: readonly string[]
  readonly conversations: readonly string[]
  readonly files: readonly string[]
  readonly runs: readonly string[]
  readonly journal: readonly string[]
  readonly learned: readonly string[]
  readonly teams: readonly string[]
  readonly settings: readonly string[]
}

interface Compared {
  readonly here: MoveManifest
  readonly there: MoveManifest
  readonly sent: ReadonlyMap<string, ReadonlyMap<string, SentPair>>
  /** Keys, threads and `room:<id>` of what was removed on the Cloud. */
  readonly removed: ReadonlySet<string>
  /** What this computer never sends, or the Cloud refused for good. */
  readonly skip: ReadonlySet<string>
}

/** The newest rows of a journal are all that a Cloud lists. */
const JOURNAL_ROWS = 500

/** Each kind of gap and how it is found, in the order in which the person hears of them. */
const FINDERS: { readonly [Name in keyof MoveGaps]: (both: ReturnType<typeof prepare>) => MoveGaps[Name] } = {
  items: ({ carried, itemsThere }) =>
    carried.filter(({ key }) => !itemsThere.has(key)).map(({ key, kind, label }) => ({ key, kind, label })),

  parts: ({ carried, itemsThere, sent }) =>
    carried.flatMap(({ key, kind, label, parts }) => {
      const theirs = itemsThere.get(key)?.parts
      // Secrets are told apart by their fingerprints alone.
      if (!theirs || !aboutKind(kind).byContent) return []
      const short = Object.entries(parts).filter(([part, mine]) => {
        const their = Object.hasOwn(theirs, part) ? theirs[part] : EMPTY
        if (mine === their) return false
        const pair = sent.get(key)?.get(part)
        // What went is what is here now, or the Cloud has changed it since: its own value stands.
        return !pair || (pair[0] !== mine && pair[1] === their)
      })
      return short.length ? [{ key, label, parts: short.map(([part]) => part) }] : []
    }),

  memory({ here, there, bots }) {
    const notes = new Map(there.memory.map((note) => [`${note.bot} ${note.path}`, note]))
    return here.memory
      .filter(({ bot, path, hash, lines }) => {
        if (!bots.has(bot)) return false
        const their = notes.get(`${bot} ${path}`)
        if (!their) return true
        return lines ? lacks(their.lines ?? [], lines) : hash !== their.hash
      })
      .map(({ bot, path }) => ({ bot, path }))
  },

  rooms({ here, there, roomGoes }) {
    const ids = new Set(there.rooms.map(({ id }) => id))
    return here.rooms.filter(({ id }) => roomGoes(id) && !ids.has(id)).map(({ id, name }) => ({ id, name }))
  },

  connections({ here, there, skip }) {
    const held = new Set(there.connections)
    return here.connections.filter((id) => !skip.has(id) && !held.has(id))
  },

  conversations: ({ conversations, headsThere }) =>
    conversations.filter(({ threadId }) => !headsThere.has(threadId)).map(({ threadId }) => threadId),

  files({ here, there, bots }) {
    const arrived = arrivals(there.files ?? [])
    const mine = (here.files ?? []).filter(({ path }) => bots.has(fileBot(path) ?? ''))
    return mine.filter((file) => !arrived(file)).map(({ path }) => path)
  },

  runs({ here, there, carried }) {
    const routines = new Set(carried.map(({ key }) => key))
    const held = new Set(there.runs.map(({ id }) => id))
    return here.runs
      .filter(({ id, routine }) => routines.has(itemKey.moved('routine', routine)) && !held.has(id))
      .map(({ id }) => id)
  },

  journal({ here, there, bots }) {
    const ids = new Map(there.journal.map((one) => [one.bot, one.ids]))
    return here.journal
      .filter(({ bot, ids: mine }) => {
        const theirs = ids.get(bot) ?? []
        return bots.has(bot) && theirs.length < JOURNAL_ROWS && lacks(theirs, mine)
      })
      .map(({ bot }) => bot)
  },

  learned({ here, there }) {
    const known = new Set([...there.learned, ...there.forgotten])
    return here.learned.filter((fact) => !known.has(fact))
  },

  teams({ here, there }) {
    const sections = new Map(there.teams.map((team) => [team.section, team]))
    return here.teams
      .filter(({ section, context, memory }) => {
        const their = sections.get(section)
        return lacks(their?.context ?? [], context) || lacks(their?.memory ?? [], memory)
      })
      .map(({ section }) => section)
  },

  settings: ({ conversations, headsThere }) =>
    conversations
      .filter(({ threadId, settings }) => {
        const theirs = headsThere.get(threadId)?.settings
        return theirs && Object.keys(settings).some((name) => !Object.hasOwn(theirs, name))
      })
      .map(({ threadId }) => threadId),
}

const lacks = (there: readonly string[], here: readonly string[]) => {
  const held = new Set(there)
  return here.some((one) => !held.has(one))
}

/** What of two servers' manifests belongs together, worked out once for all finders. */
function prepare(both: Compared) {
  const { here, there, removed, skip } = both
  const left = (key: string) => removed.has(key) || skip.has(key)
  const carried = here.items.filter(
    ({ key, kind, bot }) =>
      !left(key) && !(bot && left(itemKey.bot(bot))) && !(kind === 'secret' && there.vault === undefined),
  )
  const bots = new Set(carried.flatMap(({ kind, id }) => (kind === 'bot' && id !== undefined ? id : [])))
  const rooms = roomsThatGo(here, bots)
  const roomGoes = (id: string) => rooms.has(id) && !removed.has(roomKey(id))
  return {
    ...both,
    carried,
    bots,
    roomGoes,
    conversations: goingConversations(here, { bots, roomGoes, removed }),
    itemsThere: new Map(there.items.map((item) => [item.key, item])),
    headsThere: new Map(there.conversations.map((head) => [head.threadId, head])),
  }
}

export const roomKey = (id: string) => `room:${id}`

/** A conversation goes with its bot, and a room's with the room. */
function goingConversations(
  here: MoveManifest,
  {
    bots,
    roomGoes,
    removed,
  }: { bots: ReadonlySet<string>; roomGoes(id: string): boolean; removed: ReadonlySet<string> },
) {
  return here.conversations.filter(({ threadId, bot, room }) => {
    // One that says both or neither never goes.
    if (removed.has(threadId) || (bot === undefined) === (room === undefined)) return false
    return bot === undefined ? roomGoes(room ?? '') : bots.has(bot)
  })
}

/** Rooms that no bot of those that go is a member of are never made on the Cloud. */
function roomsThatGo({ rooms }: MoveManifest, bots: ReadonlySet<string>) {
  return new Set(rooms.filter(({ members }) => members.some((bot) => bots.has(bot))).map(({ id }) => id))
}

/** Rooms whose conversations all went once, and which the Cloud has no more: the person removed them there. */
export function roomsRemovedThere(here: MoveManifest, there: MoveManifest, went: ReadonlyMap<string, ChatCursor>) {
  const held = new Set(there.rooms.map(({ id }) => id))
  const heads = Map.groupBy(here.conversations, ({ room }) => room)
  return here.rooms
    .filter(
      ({ id, threads }) =>
        !held.has(id) &&
        threads.some((thread) => went.has(thread)) &&
        (heads.get(id) ?? []).every(({ threadId }) => went.has(threadId)),
    )
    .map(({ id }) => roomKey(id))
}

/** Names all that a Cloud lacks, and says which bots and conversations were looked for. */
export function findGaps(both: Compared) {
  const prepared = prepare(both)
  const gaps = Object.fromEntries(Object.entries(FINDERS).map(([name, find]) => [name, find(prepared)]))
  return { gaps: gaps as unknown as MoveGaps, bots: prepared.bots, conversations: prepared.conversations }
}
