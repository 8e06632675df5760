import { hash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import type { CloudAnswer, OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { jsonFile } from '../../../ground/json-file.ts'
import { reasonOf } from '../../../ground/steps.ts'
import { FILES_ROUTE, fileBot } from '../../cloud-send/bot-file.ts'
import { carryThings, THINGS } from '../../cloud-send/carry-things.ts'
import { readManifest } from '../../cloud-send/check/manifest.ts'
import { itemKey, type SendItem, type SendSummary } from '../../cloud-send/kinds.ts'
import { summaryRoute } from '../../cloud-send/one-pass.ts'
import { mayPass } from '../../cloud-send/outcome.ts'
import { createSendRecords } from '../../cloud-send/send-records.ts'
import { readSummary } from '../../cloud-send/summary.ts'
import type { Move } from '../move.ts'

const LISTING = 'listing.json'
const SENT = 'sent.json'
/** The notes and files that are new. */
const TEXTS = 'texts.json'
/** A server may have to read every byte of them. */
const LISTING_MS = 600_000

/** No single thing keeps all that was done on the Cloud from coming for longer: this computer's server has a copy of it. */
const TRIES_MS = 3_600_000

/*
 * Bots, skills and automations that were made or changed here wait in a folder while a backup takes the place of
 * everything: each answer that a send would read of them. Afterwards a send reads them there, and brings them to this
 * computer again. Of what bots that were here before remember and keep in their folders, only what is new goes along.
 */

/** Everything that is here by its key, with each part's hash. */
export type Things = Readonly<Record<string, Readonly<Record<string, string>>>>

/** Nothing when this computer's server doesn't say. `again`: fails while it may say soon which files and notes there are. */
export async function thingsHere(move: Move, { again = false } = {}): Promise<Things | undefined> {
  const listed = readSummary(await move.needs.local.json(summaryRoute(true)))
  if (!listed) return undefined
  const things = [...listed.items].map(([key, { parts }]) => [key, Object.fromEntries(parts)])
  return { ...Object.fromEntries(things), ...(await textsHere(move, again)) }
}

/** All but what is gone, by the bot that has it. */
export async function thingsWithout(move: Move, things: Things, isGone: (bot: string | undefined) => boolean) {
  const listed = readSummary(await move.needs.local.json(summaryRoute(true)))
  return Object.fromEntries(
    Object.entries(things).filter(([key]) => {
      const { kind, id, bot } = listed?.items.get(key) ?? {}
      const [owner] = [(kind === 'bot' ? id : bot) ?? botOf(key)].flat()
      return !isGone(owner)
    }),
  )
}

const fileKey = (path: string) => `file:${path}`
const noteKey = (bot: string, path: string) => `note:${bot} ${path}`
/** What all bots know of the person, and the teams' notes. */
const SHARED = 'shared'

const UNSAID = 'this computer does not say which files its bots have'

/**
 * The bots' files and notes, and what they share. A server that takes too long to read them all through keeps nobody from
 * coming home.
 */
async function textsHere(move: Move, again: boolean): Promise<Things> {
  const route = '/api/cloud-send/manifest?attachments=0'
  const answer = await move.needs.local.call('GET', route, undefined, { timeoutMs: LISTING_MS }).catch(() => undefined)
  const listed = answer?.ok && (await readManifest(answer.body))
  if (!listed && again) failAtFirst(move, UNSAID)
  else if (!listed) move.log(`one home: ${UNSAID}`)
  if (!listed) return {}
  const { files = [], memory, journal, learned, forgotten, teams } = listed
  return Object.fromEntries([
    [SHARED, { hash: hash('sha256', JSON.stringify([learned, forgotten, teams])) }],
    ...files.map(({ path, sha256 }) => [fileKey(path), { hash: sha256 }]),
    ...memory.map(({ bot, path, hash }) => [noteKey(bot, path), { hash }]),
    // What a bot notes down day by day counts as one more note, known by its newest entry.
    ...journal.flatMap(({ bot, ids }) => ids.slice(-1).map((hash) => [noteKey(bot, ''), { hash }])),
  ])
}

/** Keeps what was made or changed between these two looks. Answers which of the new automations are on. */
export async function keepMade(
  move: Move,
  { folder, before, now }: { readonly folder: string; readonly before: Things; readonly now: Things },
): Promise<readonly string[]> {
  const { local } = move.needs
  const listing = await local.json(summaryRoute(true))
  const isNew = (key: string) => now[key]?.hash !== before[key]?.hash
  const made = Object.keys(now).filter((key) => (key === SHARED || botOf(key).length > 0) && isNew(key))
  const here = madeSince(listing, before, made)
  if (!here || !(here.items.size || made.includes(SHARED))) {
    rmSync(folder, { recursive: true, force: true })
    return []
  }

  mkdirSync(folder, { recursive: true, mode: 0o700 })
  // What was kept before counts until the new list is there, but none of it has been brought back.
  for (const name of readdirSync(folder)) if (name.startsWith(SENT)) rmSync(join(folder, name))
  const record = createSendRecords({ path: join(folder, SENT), log: move.log, files: NOWHERE }).cloud(HERE)
  let unread = ''
  const { failed } = await carryThings({
    things: here,
    isNew: writesHere(before, made),
    session: takesAll(before),
    record,
    t: move.t,
    async ask(route, options) {
      const answer = await local.bytes(route, options).catch((error: unknown) => {
        unread = `something could not be read: ${reasonOf(error)}`
        throw error
      })
      if (!answer) return nothingThere()
      const bytes = newTexts(route, answer, isNew)
      writeFileSync(answerIn(folder, route), bytes, { mode: 0o600, flush: true })
      return new Response(new Uint8Array(bytes))
    },
  })
  for (const { label, error } of failed) failAtFirst(move, `${label} could not be kept: ${error}`)
  if (unread) failAtFirst(move, unread)
  jsonFile(join(folder, TEXTS)).write(made)
  // Last: with it, everything is there.
  jsonFile(join(folder, LISTING)).write(listing)
  return [...record.all('on')].flatMap(([key, on]) => (on && !Object.hasOwn(before, key) ? key : []))
}

/** Fails, so that it is tried again. Once that has taken too long, it goes on without. */
export function failAtFirst({ journal, clock, log }: Move, words: string) {
  const { endedAt, keptAt = endedAt } = journal.read() ?? {}
  if (clock.now() - (endedAt ?? keptAt ?? 0) < TRIES_MS) throw new Error(words)
  log(`one home: ${words}`)
}

/** Whether some of what is kept isn't here any more, or is still on its way back. */
export function lacksMade(folder: string, before: Things, here: Things): boolean {
  const kept = readMade(folder, before)
  if (!kept) return false
  return (
    readdirSync(folder).some((name) => name.startsWith(SENT)) ||
    !kept.items.keys().every((key) => Object.hasOwn(here, key)) ||
    // One that was only changed is as it was.
    !textsIn(folder).every((key) => here[key] && here[key].hash !== before[key]?.hash)
  )
}

/** Brings back what is kept, with its conversations between the bots and their automations. Answers whether it is done. */
export async function addMade(
  move: Move,
  { folder, before, chats }: { folder: string; before: Things; chats: () => Promise<void> },
): Promise<boolean> {
  const here = readMade(folder, before)
  if (!here) {
    await chats()
    return true
  }
  const { local } = move.needs
  let isTroubled = false
  const heard = async (asked: Promise<CloudAnswer>) => {
    const answer = await asked.catch((error) => {
      isTroubled = true
      throw error
    })
    if (!answer.ok && mayPass(answer)) isTroubled = true
    return answer
  }
  const record = createSendRecords({ path: join(folder, SENT), log: move.log }).cloud(HERE)
  // What was deleted there stays deleted, whatever was changed of it here.
  for (const key of here.items.keys())
    if (Object.hasOwn(before, key) && !record.get('sent', key)) record.put('sent', key, new Map())
  const { failed } = await carryThings({
    things: here,
    isNew: writesHere(before, textsIn(folder)),
    chats,
    t: move.t,
    session: {
      ...takesAll(before),
      call: (...asked) => heard(local.call(...asked)),
      upload: (route, bytes, type) => heard(local.upload(route, new Uint8Array(bytes), type)),
    },
    record,
    async ask(route) {
      const file = answerIn(folder, route)
      return existsSync(file) ? new Response(readFileSync(file)) : nothingThere()
    },
  })
  for (const { label, error } of failed) move.log(`one home: ${label} did not come back yet (${error})`)
  return !isTroubled && !failed.some(({ key }) => key === 'files' || key === 'chats')
}

/** The bot whose file or note it is. */
function botOf(key: string): string | [] {
  const [, file, note] = /^(?:file:(.+)|note:([\w-]+) .*)$/s.exec(key) ?? []
  return note ?? fileBot(file ?? '') ?? []
}

/** Of what a bot remembers and of all files, only what is new. */
function newTexts(route: string, bytes: Uint8Array, isNew: (key: string) => boolean): Uint8Array {
  const bot = /^\/api\/cloud-send\/memory\?bot=([\w-]+)$/.exec(route)?.[1]
  if (route !== FILES_ROUTE && bot === undefined) return bytes
  const listed = JSON.parse(Buffer.from(bytes).toString())
  const files = listed.files.filter(({ path }: { path: string }) =>
    isNew(bot === undefined ? fileKey(path) : noteKey(bot, path)),
  )
  return Buffer.from(JSON.stringify({ ...listed, files }))
}

/** What wasn't there before goes whole, and of the rest the parts that have changed. */
function madeSince(listing: unknown, before: Things, texts: readonly string[]): SendSummary | undefined {
  const writers = new Set(texts.flatMap(botOf))
  const listed = readSummary(listing)
  const items = [...(listed?.items ?? [])].flatMap(([key, item]): [string, SendItem][] => {
    if (!THINGS.has(item.kind)) return []
    const known = Object.hasOwn(before, key) ? before[key] : undefined
    if (!known) return [[key, item]]
    const parts = new Map([...item.parts].filter(([part, hash]) => known[part] !== hash))
    return parts.size || (item.kind === 'bot' && writers.has(item.id ?? '')) ? [[key, { ...item, parts }]] : []
  })
  return listed && { ...listed, items: new Map(items) }
}
const readMade = (folder: string, before: Things) =>
  existsSync(join(folder, LISTING))
    ? madeSince(jsonFile(join(folder, LISTING)).read(), before, textsIn(folder))
    : undefined
const textsIn = (folder: string): readonly string[] =>
  existsSync(join(folder, TEXTS)) ? v.parse(v.array(v.string()), jsonFile(join(folder, TEXTS)).read()) : []
/** Whether a bot is new, or has written something that is. */
function writesHere(before: Things, texts: readonly string[]) {
  const writers = new Set(texts.flatMap(botOf))
  return (bot: string) => writers.has(bot) || !Object.hasOwn(before, itemKey.bot(bot))
}
const answerIn = (folder: string, route: string) => join(folder, hash('sha256', route).slice(0, 32))

const nothingThere = () => Response.json({}, { status: 404 })
const HERE = 'here'
const NOWHERE = { write() {}, replace() {}, remove() {} }
const taken = (status: number, body: object = {}): CloudAnswer => ({ ok: true, own: true, status, body })

/** A place with nothing but the bots from before, which takes whatever comes and keeps none of it: what goes was read. */
function takesAll(before: Things): OwnerSession {
  const bots = Object.entries(before).filter(([key]) => key.startsWith(itemKey.bot('')))
  const items = bots.map(([key, parts]) => ({ key, kind: 'bot', parts }))
  return {
    origin: HERE,
    call: async () => taken(200, { v: 1, items, files: [], conversations: [], chats: 1, vault: 1 }),
    async upload(route, bytes) {
      const about = new URLSearchParams(route.split('?')[1])
      const received = Number(about.get('offset')) + bytes.length
      return received < Number(about.get('size')) ? taken(200, { received }) : taken(201)
    },
    fetch: () => Promise.reject(new Error('Nothing is downloaded.')),
    async close() {},
  }
}
