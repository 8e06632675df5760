import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import { cleaner } from '../../../ground/forms.ts'
import { type BotFile, bytesByBot, FILES_ROUTE, fileBot, filesThere, readFiles } from '../bot-file.ts'
import { attachmentsHere } from '../chat-attachments.ts'
import { unusable } from '../outcome.ts'
import type { Pass } from '../pass.ts'
import { answered, createPatience, type PatienceNeeds } from '../patience.ts'
import type { SendRecord } from '../send-record.ts'
import { type ChatVerdict, checkChats, isWhole } from './chats.ts'
import { findGaps, type MoveGaps, roomKey, roomsRemovedThere } from './gaps.ts'
import { type ConversationHead, type MoveManifest, readManifest } from './manifest.ts'
import { checkSecrets, type SecretsThere } from './secrets.ts'

const LISTING_MS = 120_000
const LISTING_MAX_MS = 1_800_000
const LOCAL_LISTING_MS = 600_000
const CONVERSATION_MS = 20
const ITEM_MS = 300
const NAMES_AT_ONCE = 2_000
const MANIFEST = '/api/cloud-send/manifest'

export interface CheckStep {
  readonly step: 'manifest' | 'files' | 'chats' | 'attachments' | 'credentials'
  readonly done: number
  readonly total: number
  /** How many bots the move carries. */
  readonly bots: number
  /** While the Cloud is silent: the time of day at which it is asked again. */
  readonly until?: number
}

/** What did not arrive of all that a move carried. */
export interface MoveCheck {
  readonly ok: boolean
  readonly gaps: MoveGaps
  readonly chats: readonly ChatVerdict[]
  readonly attachments: readonly string[]
  /** Attachments that the Cloud never takes, which keep nothing else from moving. */
  readonly tooBig: readonly string[]
  readonly secrets: SecretsThere
  /** Bots by id and rooms by `room:<id>`, to say what stayed behind. */
  readonly names: Readonly<Record<string, string>>
  /** Whose each conversation is that is short. */
  readonly owners: Readonly<Record<string, string>>
}

interface Needs extends Pick<Pass, 'source' | 'session' | 'scoped'> {
  /** Fails when the Cloud takes no move. */
  meet(): Promise<unknown>
  /** Asked for once it is known which Cloud answers. */
  record(): SendRecord
  /** Credentials are compared too. */
  readonly withSecrets: boolean
  /** What the bots remember went along. */
  readonly withMemory: boolean
  readonly patience: Omit<PatienceNeeds, 'onWait'>
  onStep(step: CheckStep): void
}

const NO_SECRETS: SecretsThere = { equal: [], differs: [], missing: [] }

/** Reads both sides and names everything that the Cloud lacks. Changes nothing on either. */
export async function checkMove(needs: Needs): Promise<MoveCheck> {
  const { source, session, scoped, meet, withSecrets, withMemory } = needs
  let current: CheckStep = { step: 'manifest', done: 0, total: 0, bots: 0 }
  const show = (step: Partial<CheckStep>) => {
    const { until: _, ...last } = current
    current = { ...last, ...step }
    needs.onStep(current)
  }
  const patience = createPatience({ ...needs.patience, onWait: (until) => show(until === undefined ? {} : { until }) })
  /** Answers before the work itself: they show that the Cloud is there, and no more. */
  const greeted = { counts: false }

  show({})
  await patience.run(meet, greeted)
  const record = needs.record()
  const listed = await readManifest(await source.json(scoped(MANIFEST), { timeoutMs: LOCAL_LISTING_MS }))
  const here = listed && !withMemory ? { ...listed, memory: [], journal: [] } : listed
  const theirs = await patience.run(() => manifestThere(needs, here), greeted)
  const there = await readManifest(theirs)
  if (!here || !there) throw new Error('My Cloud did not say what it has. Try again.')

  const went = record.all('chats')
  const removed = new Set([
    ...keysOf(record.all('off'), 'removed'),
    ...keysOf(went, 'removed'),
    ...roomsRemovedThere(here, there, went),
  ])
  const refused = (record.value('whole')?.result.failed ?? []).filter(({ final }) => final).map(({ key }) => key)
  const skip = new Set([...refused, ...record.value('keptThere')])
  const going = here.items.filter(({ key, kind }) => kind === 'bot' && !removed.has(key) && !skip.has(key))
  const bots = new Set(going.flatMap(({ id }) => id ?? []))
  show({ bots: bots.size })

  const files = there.files ?? (await botFiles(here, bots))
  const found = findGaps({ here, there: { ...there, files }, sent: record.all('sent'), removed, skip })
  const written = await writtenAllTheTime(found.gaps.files, { here: here.files ?? [], there: files })
  const gaps = { ...found.gaps, files: found.gaps.files.filter((path) => !written.has(path)) }
  const chats = await chatsThere(found.conversations, there)
  const lacking = await attachmentsThere(here.attachments)
  const isTooBig = (name: string) => record.get('missingAttachments', name) === 'too big'
  const attachments = lacking.filter((name) => !isTooBig(name))
  show({ step: 'credentials', done: 0, total: 0 })
  const secrets = withSecrets
    ? await patience.run(() => checkSecrets({ source, session, skip: new Set([...removed, ...skip]) }), greeted)
    : NO_SECRETS

  const lackingRows = chats.filter(({ missing }) => missing > 0).map(({ threadId }) => threadId)
  remember(here, new Set([...gaps.conversations, ...lackingRows]), new Set(lacking))
  const ok =
    Object.values(gaps).every((gap) => gap.length === 0) &&
    chats.every(isWhole) &&
    attachments.length + secrets.differs.length + secrets.missing.length === 0
  const said = { gaps, chats, attachments, tooBig: lacking.filter(isTooBig), secrets }
  return { ok, ...said, ...(ok ? { names: {}, owners: {} } : about(here, said)) }

  async function botFiles(here: MoveManifest, bots: ReadonlySet<string>) {
    const bytes = [...bytesByBot((here.files ?? []).filter(({ path }) => bots.has(fileBot(path) ?? '')))]
    const files: BotFile[][] = []
    for (const [at, [bot, size]] of bytes.entries()) {
      if (at === 0) show({ step: 'files', done: 0, total: bytes.length })
      files.push((await patience.run(() => filesThere(needs, bot, size))).files)
      show({ step: 'files', done: at + 1, total: bytes.length })
    }
    return files.flat()
  }

  /**
   * What a program that a bot has started writes on and on, such as its log: that never arrives as it is now. Sent a moment
   * ago, it counts as whole.
   */
  async function writtenAllTheTime(
    paths: readonly string[],
    { here, there }: { readonly here: readonly BotFile[]; readonly there: readonly BotFile[] },
  ): Promise<ReadonlySet<string>> {
    const went = new Set(there.flatMap(({ path, sha256 }) => (record.get('files', path) === sha256 ? path : [])))
    if (!paths.some((path) => went.has(path))) return new Set()
    const now = readFiles(await source.json(scoped(FILES_ROUTE), { timeoutMs: LOCAL_LISTING_MS })).files
    const before = new Map(here.map(({ path, sha256 }) => [path, sha256]))
    return new Set(now.flatMap(({ path, sha256 }) => (went.has(path) && before.get(path) !== sha256 ? path : [])))
  }

  async function chatsThere(heads: readonly ConversationHead[], there: MoveManifest) {
    const mine = new Map(heads.map((head) => [head.threadId, head]))
    const theirs = new Map(there.conversations.map((head) => [head.threadId, head]))
    const verdicts: ChatVerdict[] = []
    let done = 0
    show({ step: 'chats', done, total: heads.length })
    await checkChats({
      source,
      session,
      patience,
      atOnce: record.atOnce,
      threads: [...mine.keys()],
      known(threadId) {
        const last = record.get('verified', threadId)
        const [here, there] = [mine.get(threadId), theirs.get(threadId)]
        return (
          last !== undefined &&
          there !== undefined &&
          here?.newest === last.newest &&
          here.rows === last.rows &&
          here.leaf === last.leaf &&
          (there.rows ?? 0) >= last.there &&
          there.leaf === last.theirLeaf
        )
      },
      checked(threadId, verdict) {
        done += 1
        show({ done })
        if (!verdict) return
        verdicts.push(verdict)
        // The next pass marks the owner's lines again.
        if (verdict.unstamped > 0) record.put('stamped', threadId, undefined)
        const { newest, rows, leaf } = mine.get(threadId) ?? {}
        if (!isWhole(verdict) || newest === undefined || rows === undefined) return
        const their = theirs.get(threadId)
        record.put('verified', threadId, {
          newest,
          rows,
          there: their?.rows ?? 0,
          ...(leaf && { leaf }),
          ...(their?.leaf && { theirLeaf: their.leaf }),
        })
      },
    })
    return verdicts
  }

  async function attachmentsThere(names: readonly string[]) {
    const lacking: string[] = []
    show({ step: 'attachments', done: 0, total: names.length })
    for (let at = 0; at < names.length; at += NAMES_AT_ONCE) {
      const asked = names.slice(at, at + NAMES_AT_ONCE)
      const missing = new Set(await patience.run(() => attachmentsLacked(session, asked)))
      lacking.push(...asked.filter((name) => missing.has(name)))
      show({ done: Math.min(at + NAMES_AT_ONCE, names.length) })
    }
    if (!lacking.length) return lacking
    const here = await attachmentsHere({ source, scoped })
    return lacking.filter((name) => here.has(name))
  }

  /** What is short now goes again with the next pass, whatever went before. */
  function remember(here: MoveManifest, short: ReadonlySet<string>, attachments: ReadonlySet<string>) {
    const mark = (name: 'shortChats' | 'missingAttachments', key: string, wanted: boolean) => {
      if (wanted !== (record.get(name, key) !== undefined)) record.put(name, key, wanted || undefined)
    }
    for (const { threadId } of here.conversations) mark('shortChats', threadId, short.has(threadId))
    for (const name of here.attachments) mark('missingAttachments', name, attachments.has(name))
  }
}

async function manifestThere({ session, scoped }: Needs, here: MoveManifest | undefined) {
  const work = (here?.conversations.length ?? 0) * CONVERSATION_MS + (here?.items.length ?? 0) * ITEM_MS
  // Whole, it would take a large Cloud longer than any request may last: files are asked for bot by bot.
  const route = scoped(`${MANIFEST}?attachments=0&files=0`)
  const answer = await session.call('GET', route, undefined, { timeoutMs: Math.min(LISTING_MS + work, LISTING_MAX_MS) })
  return answered(answer, 'My Cloud did not answer. Try again.', unusable).body
}

const missingForm = cleaner(v.object({ missing: listOf(v.string(), NAMES_AT_ONCE) }))

async function attachmentsLacked(session: Pass['session'], names: readonly string[]) {
  const refusal = 'My Cloud did not check the attachments.'
  const answer = answered(await session.call('POST', '/api/cloud-send/chats/attachments', { names }), refusal)
  const missing = missingForm(answer.body)?.missing
  if (!missing) throw new Error(refusal)
  return missing
}

/** Who the bots and rooms are that something is missing of. */
function about(here: MoveManifest, { gaps, chats }: Pick<MoveCheck, 'gaps' | 'chats'>) {
  const short = new Set([
    ...gaps.conversations,
    ...gaps.settings,
    ...chats.filter((verdict) => !isWhole(verdict)).map(({ threadId }) => threadId),
  ])
  return {
    names: Object.fromEntries([
      ...here.items.flatMap(({ kind, id, label }) => (kind === 'bot' && id !== undefined ? [[id, label]] : [])),
      ...here.rooms.map(({ id, name }) => [roomKey(id), name]),
    ]),
    owners: Object.fromEntries(
      here.conversations
        .filter(({ threadId }) => short.has(threadId))
        .map(({ threadId, bot, room }) => [threadId, bot ?? roomKey(room ?? '')]),
    ),
  }
}

const keysOf = (map: ReadonlyMap<string, unknown>, wanted: string) =>
  [...map].filter(([, value]) => value === wanted).map(([key]) => key)
