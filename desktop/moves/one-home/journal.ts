import * as v from 'valibot'
import { moment, onlyTrue, whole } from '../../cloud/clouds/forms.ts'
import { cleaner, fittingEntries, lenient, withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { FAILURE_CODES, FAILURE_PHASES } from './failure.ts'
import { aboutPhase, PHASES, type Phase } from './phases.ts'

const counted = lenient(whole(1, Number.MAX_SAFE_INTEGER))
const number = v.fallback(whole(0, Number.MAX_SAFE_INTEGER), 0)
const time = lenient(moment)
const yes = lenient(onlyTrue)
const text = lenient(v.string())
const texts = lenient(v.array(v.string()))
const phase = v.picklist(Object.keys(PHASES) as Phase[])
const notCarried = v.object({ label: v.string(), error: v.string() })
const automations = lenient(fittingEntries(v.boolean()))

const cloud = {
  /** The address at which it answers. */
  origin: v.string(),
  /** The hosted account's id, or `own:` and a server's identity. */
  account: v.string(),
  machine: lenient(v.nullable(v.string())),
  /** By which it is known again at another address. */
  id: text,
  /** A server of the person's own, as they know it. */
  name: text,
}

const fields = {
  v: v.literal(1),
  phase,
  startedAt: time,
  /** When the present stage began. */
  phaseAt: time,

  /** No try before it. */
  retryAt: time,
  /** Put off by an hour or more, after this computer had stopped for nothing. */
  hourly: yes,
  tries: counted,
  frozenTries: counted,
  /** No bot has a copy there yet. Earlier versions didn't say so. */
  nothingSent: yes,
  /** Final passes since the freeze. */
  passes: lenient(whole(0, Number.MAX_SAFE_INTEGER)),

  /** The last failure, in one sentence, and as the server's own text. */
  error: text,
  errorKey: text,
  errorParams: lenient(v.record(v.string(), v.union([v.string(), v.number()]))),
  /** The first of the failures in a row. */
  failingSince: time,
  failure: lenient(
    v.object({
      phase: lenient(v.picklist(FAILURE_PHASES)),
      code: lenient(v.picklist(FAILURE_CODES)),
      count: counted,
      since: time,
      at: time,
    }),
  ),
  /** What the last check missed: a key that names it, and counts by kind. */
  gapKey: text,
  gaps: text,

  /** This computer must go on again before anything else happens. */
  thaw: yes,
  /** The other side is too old, and updates by itself. */
  updating: yes,
  /** The service lets nobody move now. */
  paused: yes,

  frozenAt: time,
  checkedAt: time,
  doneAt: time,
  /** What arrived, as the person counts it. */
  counts: lenient(
    v.object({
      bots: number,
      skills: number,
      logins: number,
      onePassword: v.fallback(v.boolean(), false),
      chats: number,
      routines: number,
    }),
  ),
  /** What the check went on without. */
  stuck: lenient(v.array(notCarried)),
  /** Automations that are switched on there already. */
  switched: lenient(fittingEntries(onlyTrue)),

  /** The person's own doing: the bots never come home from it by themselves. */
  stays: yes,
  /** Of the app that last brought something there. */
  version: lenient(v.nullable(v.string())),
  phone: lenient(v.boolean()),
  /** Connections that a trial keeps unused. */
  held: texts,
  left: lenient(v.array(notCarried)),
  stayed: lenient(v.array(v.object({ name: v.string(), needs: text }))),
  /** The person closed the line. */
  told: yes,
  /** The sign-in under which the service heard of the move. */
  reported: text,
  /** By which id its new home has named this computer among those whose bots moved there. */
  knownAs: text,
  lent: yes,
  /** Nothing is here any more that only one place may hold. */
  letGo: yes,
  /** The copy that stayed here is deleted. */
  forgot: yes,
  /** The bots that went on from there into teams. Listed, since a wrong clock could date that before the move. */
  wentOn: texts,

  /** What My Cloud lacked, until it has that again: items, conversations, and whether it is sure to have lost them. */
  lacked: lenient(v.object({ lost: yes, items: v.array(v.string()), chats: v.array(v.string()) })),

  endedAt: time,
  /** The Cloud that had ended goes on, and no longer does what is done here. */
  lives: yes,
  lost: yes,
  restoreId: text,
  /** What to switch on here once the backup is in place. */
  switchBack: automations,
  elsewhere: lenient(v.object({ name: v.string(), since: time })),
  gone: lenient(v.picklist(['deleted', 'ended'])),

  /** Where the way home began. */
  keptFrom: lenient(phase),
  keptAt: time,
  sole: yes,
  stopThere: texts,
  webhooks: texts,
  leaving: yes,
  thawed: yes,
  offThere: yes,
  /** This computer goes on without its automations: they may still run where they moved. */
  offHere: lenient(v.boolean()),
  kept: yes,
  keptTold: yes,

  rejoin: yes,
  rejoined: texts,
  /** Those for which a way home is under way, or was the last time. */
  rejoining: texts,
  rejoins: lenient(v.array(moment)),
  behind: lenient(v.object({ tries: counted, retryAt: time, stuck: yes, capped: yes })),
}
const known = v.object({ ...fields, cloud: v.object(cloud) })
/** What another version of the app wrote stays as it is. */
const form = cleaner(v.looseObject({ ...fields, cloud: v.looseObject(cloud) }))

/** Where the one move stands, as each launch goes on from it. */
export type OneHomeJournal = v.InferOutput<typeof known>

/** What is no journal counts as no move. */
const readJournal = (value: unknown): OneHomeJournal | null => {
  const read = form(value)
  return read ? withoutMissing(read) : null
}

/** The bots' home is where they moved. */
export const awayIn = (journal: OneHomeJournal | null) => journal !== null && aboutPhase(journal.phase).away === true

/** The way home can't be turned back any more. */
export const underWay = (journal: OneHomeJournal | null) =>
  journal?.phase === 'keeping' && Boolean(journal.offThere || journal.thawed || journal.leaving)

/** How long the next try still waits. One put off for longer than ever happens comes from a wrong clock, and is due. */
export function waitLeft({ phase, retryAt = 0, hourly }: OneHomeJournal, now: number): number {
  const left = retryAt - now
  const longest = hourly ? FROZEN_RETRY_MAX_MS : (aboutPhase(phase).longestWait ?? 0)
  return left > 0 && left <= longest ? left : 0
}
export const FROZEN_RETRY_MAX_MS = 12 * 3_600_000

/** The one writer of a move's journal. All others ask it. */
export function createJournal({
  file,
  now = Date.now,
  changed = () => {},
}: {
  readonly file: JsonFile
  readonly now?: () => number
  readonly changed?: () => void
}) {
  let stored: OneHomeJournal | null | undefined

  /** Fails while the file can't be read: nobody knows then where the bots are. */
  function read(): OneHomeJournal | null {
    if (stored === undefined) stored = readJournal(file.read())
    return stored
  }

  function write(next: OneHomeJournal | null) {
    const before = read()
    const isNewStage = next && (!before || aboutPhase(before.phase).stage !== aboutPhase(next.phase).stage)
    const whole = next && { ...withoutMissing(next), ...(isNewStage && { phaseAt: now() }) }
    file.write(whole)
    stored = whole
    changed()
    return whole
  }

  return {
    read,
    /** A new move, which keeps nothing of one before it. */
    begin: (journal: Omit<OneHomeJournal, 'v'>) => write({ v: 1, ...journal }) as OneHomeJournal,
    /** Changes some of what is stored. What is given as undefined goes. */
    change(changes: Partial<OneHomeJournal>): OneHomeJournal {
      const journal = read()
      if (!journal) throw new Error('The move is no longer under way.')
      return write({ ...journal, ...changes }) as OneHomeJournal
    },
    drop: () => void write(null),
  }
}
export type Journal = ReturnType<typeof createJournal>
