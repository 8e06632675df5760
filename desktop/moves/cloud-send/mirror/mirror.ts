import * as v from 'valibot'
import type { CloudAnswer, OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner } from '../../../ground/forms.ts'
import { DESCRIPTOR } from '../../../ground/server-identity.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { EMPTY, itemKey, type PlanRow, type SendItem, type SendKind, type SendSummary } from '../kinds.ts'
import { lookForRows } from '../lost-rows.ts'
import { createPass, FILES_STEP, summaryRoute } from '../one-pass.ts'
import {
  CloudSendError,
  emptyResult,
  failureOf,
  refusedError,
  type SendFailure,
  type SendResult,
  unusable,
} from '../outcome.ts'
import type { Carriers, Pass, SendSource } from '../pass.ts'
import type { Passes } from '../passes.ts'
import { waitingRows } from '../plan.ts'
import { planByRecord } from '../recorded-plan.ts'
import { settleArrived, settleFolder, settleNewBots } from '../recording.ts'
import type { SendRecord } from '../send-record.ts'
import { createSource, noAnswerHere } from '../source.ts'
import { readSummary } from '../summary.ts'
import { OUTDATED_FOR_MOVE } from '../takes-move.ts'
import { alignSwitches, isSwitched, livesElsewhere, onHere, stopDeleted, switchOff } from './automations.ts'
import { bringMade } from './bring-made.ts'
import { bringWritten } from './bring-written.ts'
import { type MayRunHere, mayRunAlone, mayRunBesideOthers } from './may-run-here.ts'

/** In this order. App events aren't among them: only one side can collect them. Nor is anything secret. */
const MIRRORED_KINDS: readonly SendKind[] = [
  'setting',
  'library-skill',
  'imported-skill',
  'bot',
  'skill',
  'routine',
  'call',
  'webhook',
]
const rank = ({ kind }: PlanRow) => MIRRORED_KINDS.indexOf(kind)
const ROUTE = summaryRoute(true)
/** After so many passes with it, about a day, all that bots remember goes anew: My Cloud may have been put back to an earlier one. */
const MEMORY_ANEW = 96
const description = cleaner(v.object({ environmentId: v.string() }))

/** What a pass takes along beside the conversations. */
export interface MirrorOptions {
  /** The bots with their skills and automations, and the conversations' own settings. */
  readonly records?: boolean
  readonly memory?: boolean
  readonly files?: boolean
  /** With the records: the person's profile and language. */
  readonly settings?: boolean
  /** All that My Cloud ran is this computer's. */
  readonly everything?: boolean
  /** This computer has gone its own way meanwhile, and what runs here was stopped on My Cloud: it stays off there. */
  readonly isApart?: () => boolean
  /** What this computer is called, to tell two of one name apart. */
  readonly computer?: string | null
}

interface Needs {
  readonly source: SendSource
  readonly passes: Passes
  readonly carriers: Carriers
  readonly t: NativeText
  /** Fails while this computer has no My Cloud. */
  origin(): string
  /** Fails when My Cloud is another one by now. */
  open(origin: string): Promise<OwnerSession>
  record(origin: string): SendRecord
  /** Fails when My Cloud takes no move. */
  meet(origin: string, session: OwnerSession): Promise<void>
  /** Waits until nothing else is sent, and shows nothing of itself. */
  quietly<Result>(work: () => Promise<Result>): Promise<Result>
}

/** Keeps My Cloud in step with a computer that runs the bots itself, and says when it may. It never deletes anything. */
export function createMirror({ source, passes, carriers, t, origin, open, record, meet, quietly }: Needs) {
  /** What My Cloud held when both sides were last compared: the conversations need no more than that. */
  let last: { readonly origin: string; readonly there: SendSummary } | undefined
  const remembered = new Map<string, string>()
  let memoryPasses = 0

  return {
    async mirror(options: MirrorOptions = {}): Promise<SendResult> {
      // Somebody else can be signed in by the time that its turn comes.
      const to = origin()
      return quietly(() => signedIn(to, (session) => pass(to, session, options)))
    },

    /** Whether the bots may run here alone now. `sole`: no other computer of the person's uses My Cloud. */
    async mirrorable({ sole }: { readonly sole: boolean }): Promise<MayRunHere> {
      const to = origin()
      return signedIn(to, async (session) => {
        const { here, there } = await lookAtBoth(session)
        const sides = { source, session, record: record(to), here: here.items, there: there.items }
        if (sole) return mayRunAlone(sides)
        const answer = await mayRunBesideOthers(sides)
        return !answer.ok && (await isFolderLost(sides)) ? { ...answer, isFolderLost: true } : answer
      })
    },

    /**
     * This computer goes on by itself: what is on here stops there, and what will be on again. Answers how many
     * automations did. With a session that is left of an account, also after that has signed out.
     */
    mirrorLeave: async (soonOn: readonly string[] = [], left?: OwnerSession): Promise<number> =>
      left ? stopThere(left, soonOn) : signedIn(origin(), (session) => stopThere(session, soonOn)),

    /** The automations that are on here and went to that Cloud, as far as this computer knows by itself. */
    async sharedWith(to: string): Promise<readonly string[]> {
      const items = [...(await itemsHere()).items.values()]
      const went = record(to)
      // One whose bot is there no more never runs there.
      const isThere = ({ key, bot = '' }: SendItem) =>
        went.get('sent', key) !== undefined && went.get('off', itemKey.bot(bot)) !== 'removed'
      return whatIsOn(items.filter((item) => isSwitched(item) && isThere(item)))
    },

    /**
     * What was made there alone comes to this computer: all of it once My Cloud has ended, or what belongs to one bot, with
     * what that wrote there. Answers what didn't.
     */
    bringMade: (from: OwnerSession, into: OwnerSession, bot?: string): Promise<readonly SendFailure[]> =>
      quietly(async () => {
        const { here, there } = await lookAtBoth(from)
        const went = record(from.origin)
        const sent = (key: string) => went.get('sent', key) !== undefined
        const about = { from, into, here: here.items, record: record(`${from.origin} home`), t }
        const failed = await bringMade({ ...about, there, sent, bot })
        if (bot === undefined) return failed
        const written = await bringWritten({
          ...about,
          source: createSource({
            ask: from.fetch,
            secret: () => Promise.reject(new Error('Keys stay where they are.')),
          }),
          here: there.items,
          there: here.items,
          known: (path) => went.get('files', path),
          ...{ bot, carriers, computer: 'My Cloud' },
        })
        return [...failed, ...written]
      }),

    /**
     * My Cloud was put back to an earlier day, and this computer has been its bots' home since: what is missing or older there
     * goes with the next passes.
     */
    async sendAgain() {
      const to = origin()
      await quietly(() =>
        signedIn(to, async (session) => {
          const { here, there } = await lookAtBoth(session)
          const went = record(to)
          const rows = [...went.all('chats')].flatMap(([threadId, cursor]) =>
            cursor !== 'removed' && cursor.id ? [{ threadId, id: cursor.id }] : [],
          )
          await lookForRows(session, rows, (threadId, isLost) => {
            if (isLost) went.put('shortChats', threadId, true)
          })
          const had = last?.origin === to ? last.there.items : undefined
          went.atOnce(() => {
            for (const { key, kind } of here.items.values()) {
              const sent = MIRRORED_KINDS.includes(kind) && kind !== 'setting' && went.get('sent', key)
              if (!sent) continue
              const now = there.items.get(key)?.parts
              const pairs = [...sent].map(([part, [mine, was]]) => ({ part, mine, was, is: now?.get(part) ?? EMPTY }))
              const older = pairs.flatMap(({ part, was, is }) =>
                had?.get(key)?.parts.get(part) === was && is !== was ? part : [],
              )
              if (older.length && now) went.put('unfinished', key, older)
              // What else differs may have been changed there: it stays until it is changed here.
              went.put('sent', key, now && new Map(pairs.map(({ part, mine, is }) => [part, [mine, is]])))
            }
            // What was deleted here works there again.
            for (const key of went.all('archived').keys()) went.put('archived', key, undefined)
            for (const key of went.all('on').keys()) if (!here.items.has(key)) went.put('on', key, true)
          })
          remembered.clear()
        }),
      )
    },

    /** What a bot wrote here goes there, where it is about to leave. Answers what didn't. */
    async sendWritten(bot: string, computer: string | null): Promise<readonly SendFailure[]> {
      const to = origin()
      return quietly(() => {
        const went = record(to)
        return signedIn(to, async (into) => {
          const { here, there } = await lookAtBoth(into)
          const known = (path: string) => went.get('files', path)
          const sides = { source, into, here: here.items, there: there.items }
          return bringWritten({ ...sides, bot, known, record: went, carriers, computer, t })
        })
      })
    },
  }

  /** All bots that went there from here lay in a folder that isn't this computer's any more, as on a disk that broke. */
  async function isFolderLost({ record, here, there }: Pick<Pass, 'record' | 'here' | 'there'>): Promise<boolean> {
    const went = [...there.values()].filter(({ kind, key }) => kind === 'bot' && record.get('sent', key) !== undefined)
    if (!went.length || went.some(({ key }) => here.has(key))) return false
    const [before, now] = [record.value('from'), description(await source.json(DESCRIPTOR))]
    return before !== null && now !== undefined && before !== now.environmentId
  }

  async function stopThere(session: OwnerSession, soonOn: readonly string[]): Promise<number> {
    const { here, there } = await lookAtBoth(session)
    const both = [...here.items.values()].filter((one) => isSwitched(one) && there.items.has(one.key))
    const keys = [...new Set([...(await whatIsOn(both)), ...soonOn])]
    if (!keys.length) return 0
    const { answer, off } = await switchOff({ source, session }, keys)
    if (!answer.ok) throw refusedError('refused', answer, "My Cloud did not stop this computer's automations.")
    return off
  }

  async function whatIsOn(items: readonly SendItem[]): Promise<readonly string[]> {
    const keys: string[] = []
    for (const item of items) {
      const isOn = await onHere({ source }, item)
      // Taken for off, it would run on both sides for good.
      if (isOn === undefined) throw noAnswerHere()
      if (isOn) keys.push(item.key)
    }
    return keys
  }

  async function signedIn<Result>(to: string, work: (session: OwnerSession) => Promise<Result>): Promise<Result> {
    const session = await open(to)
    try {
      return await work(session)
    } finally {
      await session.close().catch(() => {})
    }
  }

  async function lookAtBoth(session: OwnerSession) {
    return { here: await itemsHere(), there: await heldBy(await session.call('GET', ROUTE)) }
  }

  async function itemsHere(): Promise<SendSummary> {
    const here = readSummary(await source.json(ROUTE))
    if (!here) throw noAnswerHere()
    return here
  }

  async function pass(to: string, session: OwnerSession, options: MirrorOptions): Promise<SendResult> {
    const { records = false, memory = false, files = false, everything = false, computer = null } = options
    const { isApart = () => false } = options
    const result = emptyResult(true)
    const isPlain = !records && !memory && !files
    const how = { move: true, ownMove: true, final: false, ...(isPlain && { isBrief: true as const }) }
    const about = { source, session, carriers, result, t, computer, files, ...how }
    const begin = (here: SendSummary['items'], there: SendSummary, rows: readonly PlanRow[] = []) =>
      createPass({ ...about, remembered, record: record(to), here: { items: here }, there, rows, progress() {} })

    const known = isPlain && last?.origin === to ? last.there : undefined
    const sides = known ? { here: { items: new Map() }, there: known } : await compared()
    const { pass, step } = begin(sides.here.items, sides.there)
    if (records) await archiveDeleted(pass)
    last = { origin: to, there: sides.there }

    if (sides.there.chats) await carriers.chats(pass)
    if (records) {
      await carriers.conversationSettings(pass)
      result.switched = await alignSwitches(pass, { everything, isApart })
      // A computer that lists nothing has not deleted everything.
      if (hasBots(pass)) result.switched += await stopDeleted(pass, { everything })
    }
    if (memory) {
      if (memoryPasses % MEMORY_ANEW === 0) remembered.clear()
      memoryPasses += 1
      await carriers.memory(pass)
    }
    if (files) await step(carriers.files, ...FILES_STEP)
    return result

    async function compared() {
      const { here, there } = await lookAtBoth(session)
      if (!records) return { here, there }
      await meet(to, session)
      const who = description(await source.json(DESCRIPTOR))
      if (!who) throw noAnswerHere()
      settleFolder(record(to), here.items, { id: who.environmentId, passes })
      settleNewBots(record(to), there.items)
      const first = await carryAll(here, there, () => true)
      // What a new bot does by itself goes once the bot is there.
      const isNew = ({ bot = '' }: PlanRow) => !there.items.has(itemKey.bot(bot)) && first.items.has(itemKey.bot(bot))
      return { here, there: await carryAll(here, first, isNew) }
    }

    /** Answers what My Cloud holds then. */
    async function carryAll(here: SendSummary, there: SendSummary, goes: (row: PlanRow) => boolean) {
      const kept = record(to)
      const { rows } = planByRecord({ record: kept, here, there, move: true, ownMove: true })
      settleArrived(kept, rows)
      const going = waitingRows(rows)
        .filter((row) => rank(row) >= 0 && (row.kind !== 'setting' || options.settings) && goes(row))
        .sort((a, b) => rank(a) - rank(b))
      if (!going.length) return there
      const { carry, remember } = begin(here.items, there, rows)
      for (const row of going) await carry(row)
      const now = readSummary((await session.call('GET', ROUTE)).body)
      if (now) remember(now.items)
      return now ?? there
    }
  }
}

async function heldBy(answer: CloudAnswer): Promise<SendSummary> {
  if (answer.own && answer.status === 404) throw new CloudSendError('outdated', OUTDATED_FOR_MOVE)
  const there = answer.ok ? readSummary(answer.body) : undefined
  if (!there) throw unusable(answer)
  return there
}

const hasBots = ({ here }: Pass) => [...here.values()].some(({ kind }) => kind === 'bot')

/** A bot that went there and was deleted here leaves My Cloud's page, once: the person can bring it back there. */
async function archiveDeleted(pass: Pass) {
  const { session, record, result, here, there } = pass
  result.archived = 0
  if (!hasBots(pass)) return
  const bots = await pass.bots()
  for (const { key, kind, id, label } of there.values()) {
    const isDeleted = kind === 'bot' && id && !here.has(key) && record.get('sent', key) && !record.get('archived', key)
    if (!isDeleted || livesElsewhere(bots, id)) continue
    const fail = (error: unknown) =>
      void result.failed.push(failureOf({ key: itemKey.bot(id), kind, label }, error, NOT_ARCHIVED))
    const answer = await session.call('PATCH', `/api/bots/${id}`, { hidden: true }).catch(fail)
    if (!answer) continue
    if (answer.ok) result.archived += 1
    if (answer.ok || (answer.own && answer.status === 404)) record.put('archived', key, true)
    else fail(refusedError('refused', answer, NOT_ARCHIVED))
  }
}
const NOT_ARCHIVED = 'It could not be archived on My Cloud.'
