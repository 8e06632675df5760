import * as v from 'valibot'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, fittingItems, isRecord, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Names } from './attachments.ts'

/**
 * The last row of a conversation that came here: how many of My Cloud's rows lie up to it, and its id. "removed" once
 * the person deleted the conversation here, so that it never comes again.
 */
type PullCursor = { readonly after: number; readonly id: string } | 'removed'
export type Pulled = Pick<Map<string, PullCursor>, 'get' | 'set'>

interface Mirrored {
  /** This computer mirrors into it, and hasn't let go since. */
  on: boolean
  /** Whose Cloud it is. */
  account?: string | undefined
  pulled: Map<string, PullCursor>
  /** Bots of it that went to a server of the person's. */
  readonly away: Set<string>
  /** Attachments of it for which there was no room here. */
  readonly late: Set<string>
  left?: Left | undefined
}

/** Automations that were on here and go on there alone; `off` once they are off here. */
interface Left {
  readonly keys: readonly string[]
  readonly off: boolean
}

/** A lost cursor costs one page that comes again; a file for each of thousands would stop the windows. */
const SAVED_WITHIN_MS = 1_000
const ORIGIN = /^https?:\/\/[^/\s]+$/
const THREAD = /^[\w-]{1,200}$/

const cursor = v.union([v.literal('removed'), v.object({ after: v.pipe(v.number(), v.safeInteger()), id: v.string() })])
const text = v.parser(lenient(v.string()))
const texts = v.parser(fittingItems(v.string()))
const leftForm = cleaner(v.object({ keys: fittingItems(v.string()), off: v.boolean() }))
const noteForm = cleaner(v.object({ origin: v.string(), account: v.string() }))
const document = cleaner(v.object({ v: v.literal(1), clouds: v.custom<object>(isRecord) }))

/** How far this computer and each Cloud that it ever mirrored into are in step. */
export function openMirrorState({
  file,
  folder,
  clock = realClock,
}: {
  readonly file: JsonFile
  /** In the bots' folder, which may be all that comes along to another computer: with whose Cloud they are shared. */
  readonly folder?: JsonFile
  readonly clock?: Clock
}) {
  const clouds = readClouds(file)
  let noted = readNote(folder)
  let isOwed = false
  let callOff = () => {}

  const state = {
    isOn: (origin: string) => clouds.get(origin)?.on ?? false,
    /**
     * Whether this computer mirrors into a Cloud, and whether its bots are known to be that account's. While the service
     * is silent nobody knows where My Cloud answers: then every Cloud counts.
     */
    mirrored(origin?: string) {
      const found = [...clouds].filter(([one]) => origin === undefined || one === origin)
      return { on: found.some(([, { on }]) => on), known: found.length > 0 }
    },
    /** The bots here have copies on one of these Clouds of others, and none on My Cloud. */
    isAnothers: (mine: string | undefined, others: readonly string[]) =>
      !(mine !== undefined && clouds.has(mine)) && others.some((origin) => clouds.has(origin)),
    /** The Clouds on which the bots here may have copies, but for this one. */
    others: (mine: string | undefined): readonly string[] => [...clouds.keys()].filter((origin) => origin !== mine),
    /** Whether they have copies on a Cloud of somebody else, who may have left this computer since. */
    knowsOther: (account: string | undefined) =>
      account !== undefined && [...clouds.values()].some((one) => one.account !== undefined && one.account !== account),
    /** They have copies on a Cloud of this account, which may be another one now, and on nobody else's. */
    areOf: (account: string | undefined) =>
      [...clouds.values()].some((one) => one.account !== undefined && one.account === account) &&
      !state.knowsOther(account),
    /** The bots here have copies there, or soon will. */
    know({ origin, account }: { readonly origin: string; readonly account: string }) {
      if (state.accountOf(origin) !== undefined) return
      entry(origin).account = account
      isOwed = true
      state.save()
    },
    /** This computer mirrors into that account's Cloud from now on. */
    turnOn({ origin, account }: { readonly origin: string; readonly account: string }) {
      if (noted?.origin !== origin || noted.account !== account) noteInFolder({ origin, account })
      if (state.isOn(origin) && state.accountOf(origin) === account) return
      Object.assign(entry(origin), { on: true, account })
      isOwed = true
      state.save()
    },
    /** The bots' folder came here from somebody else, who shares them with a Cloud that nobody here knows. */
    areStrangers: (account: string | undefined) =>
      noted !== undefined && account !== undefined && noted.account !== account && !clouds.has(noted.origin),
    /** What these do by themselves is off here, and nothing of it is shared any more. */
    partFromStranger: () => noteInFolder(undefined),
    accountOf: (origin: string) => clouds.get(origin)?.account,
    turnOff(origin: string) {
      if (!state.isOn(origin)) return
      if (noted?.origin === origin) noteInFolder(undefined)
      entry(origin).on = false
      isOwed = true
      state.save()
    },
    pulled: (origin: string): Pulled => ({
      get: (threadId) => clouds.get(origin)?.pulled.get(threadId),
      set(threadId, cursor) {
        saveSoon()
        return entry(origin).pulled.set(threadId, cursor)
      },
    }),
    late(origin: string): Names {
      const names = () => clouds.get(origin)?.late ?? new Set<string>()
      return {
        get size() {
          return names().size
        },
        [Symbol.iterator]: () => names().values(),
        add(name) {
          saveSoon()
          return entry(origin).late.add(name)
        },
        delete(name) {
          if (!names().delete(name)) return false
          saveSoon()
          return true
        },
      }
    },
    isAway: (origin: string, bot: string) => clouds.get(origin)?.away.has(bot) ?? false,
    setAway(origin: string, bot: string, isAway: boolean) {
      if (state.isAway(origin, bot) === isAway) return
      entry(origin).away[isAway ? 'add' : 'delete'](bot)
      isOwed = true
      state.save()
    },
    /** The Clouds that haven't heard that this computer let go of them, and to which nothing was left yet. */
    unheard: (): readonly string[] => [...clouds].flatMap(([origin, { on, left }]) => (on && !left?.off ? origin : [])),
    /** Those that haven't heard it, whatever was left to them. */
    allOn: (): readonly string[] => [...clouds].flatMap(([origin, { on }]) => (on ? origin : [])),
    left: (origin: string): readonly string[] => clouds.get(origin)?.left?.keys ?? [],
    /** Those to which something was left. */
    allLeft: (): readonly string[] => [...clouds].flatMap(([origin, { left }]) => (left ? origin : [])),
    /** Answers whether it is on disk. */
    noteLeft(origin: string, left: Left): boolean {
      entry(origin).left = left
      isOwed = true
      return state.save()
    },
    /** The same for what goes on here again. */
    forgetLeft(origin: string): boolean {
      const cloud = clouds.get(origin)
      if (!cloud?.left) return true
      cloud.left = undefined
      isOwed = true
      return state.save()
    },
    /** The Cloud answers elsewhere now. */
    follow(former: readonly string[], origin: string) {
      const from = former.find((one) => one !== origin && clouds.has(one))
      if (from === undefined || clouds.has(origin)) return
      clouds.set(origin, entry(from))
      clouds.delete(from)
      if (noted?.origin === from) noteInFolder({ ...noted, origin })
      isOwed = true
      state.save()
    },
    /** Writes what waits. If that fails, the next change tries again. */
    save(): boolean {
      callOff()
      if (!isOwed) return true
      isOwed = false
      const all = [...clouds].map(([origin, { on, account, pulled, away, late, left }]) => [
        origin,
        {
          on,
          ...(account && { account }),
          pulled: Object.fromEntries(pulled),
          ...(away.size && { away: [...away] }),
          ...(late.size && { late: [...late] }),
          ...(left && { left }),
        },
      ])
      try {
        file.write({ v: 1, clouds: Object.fromEntries(all) })
        return true
      } catch {
        // Most of what it says is found out again.
        return false
      }
    },
  }
  return state

  function saveSoon() {
    if (!isOwed) callOff = clock.after(SAVED_WITHIN_MS, state.save)
    isOwed = true
  }

  function noteInFolder(note: typeof noted) {
    try {
      folder?.write(note ?? null)
      noted = note
    } catch {
      // The next pass tries again.
    }
  }

  function entry(origin: string): Mirrored {
    const known = clouds.get(origin) ?? {
      on: false,
      pulled: new Map(),
      away: new Set<string>(),
      late: new Set<string>(),
    }
    clouds.set(origin, known)
    return known
  }
}
export type MirrorState = ReturnType<typeof openMirrorState>

function readClouds(file: JsonFile): Map<string, Mirrored> {
  const kept = Object.entries(readFile(file) ?? {}).filter(([origin, one]) => ORIGIN.test(origin) && isRecord(one))
  return new Map(
    kept.map(([origin, { on, account, pulled, away, late, left }]) => {
      const cursors = Object.entries(isRecord(pulled) ? pulled : {}).filter(
        (one): one is [string, PullCursor] => THREAD.test(one[0]) && v.is(cursor, one[1]),
      )
      return [
        origin,
        {
          on: on === true,
          account: text(account),
          pulled: new Map(cursors),
          away: new Set(texts(away)),
          late: new Set(texts(late)),
          left: leftForm(left),
        },
      ]
    }),
  )
}

/** With whose Cloud the bots of a folder are shared, if it says so. */
export function readNote(folder: JsonFile | undefined) {
  try {
    return noteForm(folder?.read())
  } catch {
    return undefined
  }
}

function readFile(file: JsonFile) {
  try {
    return document(file.read())?.clouds
  } catch {
    return undefined
  }
}
