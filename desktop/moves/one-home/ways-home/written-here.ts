import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { jsonFile } from '../../../ground/json-file.ts'
import { reasonOf } from '../../../ground/steps.ts'
import { readChatPage } from '../../cloud-send/carriers/chats.ts'
import { readChats } from '../../cloud-send/carriers/waiting-chats.ts'
import { readTaken } from '../../cloud-send/chat-batch.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../../cloud-send/check/manifest.ts'
import { switchOn } from '../automations.ts'
import { hasForgotten, isNewFolder } from '../known-there.ts'
import type { Move } from '../move.ts'
import type { HeldThere } from '../needs.ts'
import { addMade, failAtFirst, keepMade, lacksMade, type Things, thingsHere, thingsWithout } from './made-here.ts'

const PICTURE = '/api/cloud-send/chats/attachment/'
const PICTURE_NAME = /^[\w-]{1,80}\.\w{1,10}$/
const ROWS = 'rows.json'
const MADE = 'made'

const form = cleaner(
  v.object({
    /** Where each conversation ended, by its newest row's place and id. */
    ends: v.record(v.string(), v.object({ last: v.number(), lastId: v.string() })),
    /** What came since. */
    pages: v.array(v.looseObject({ threadId: v.string(), bot: lenient(v.string()), room: lenient(v.string()) })),
    /** What was here: bots, skills, automations and all else, by their keys, with each part's hash. */
    things: lenient(v.record(v.string(), v.record(v.string(), v.string()))),
    /** Of the automations that came since, those that are on. */
    on: lenient(v.array(v.string())),
    /** The automations that went on here, and those of them that the person has switched off or deleted since. */
    wentOn: lenient(v.array(v.string())),
    off: lenient(v.array(v.string())),
  }),
)

type Written = NonNullable<ReturnType<typeof form>>

/*
 * Home again, the person goes on at once, and days later what was done on the ended Cloud takes the place of everything
 * here. What they write and make until then waits in a folder, and is added again.
 */

/** Notes what is here and where each conversation ends, before anybody can go on with it. */
export async function markWritten(move: Move) {
  // A try that was broken off has noted it, and somebody may have written since.
  if (!read(move)) markFrom(move, await whatIsHere(move))
}

/** Notes what goes on here by itself, before the person can switch any of it off. */
export async function markOn(move: Move) {
  const known = read(move)
  if (known) write(move, { ...known, wentOn: await onHere(move) })
}

/** Nothing where this computer's server doesn't say. */
const onHere = ({ needs: { local } }: Move) =>
  local
    .json(MANIFEST_WITHOUT_FILES)
    .then(readManifest)
    .then(
      (listed) => listed?.automations.flatMap(({ key, on }) => (on ? key : [])),
      () => undefined,
    )

/** It is known what came since, so that a backup can take the place of what is here. */
export const isMarked = (move: Move) => read(move) !== undefined

/** As it can be noted later, once My Cloud is known to have it. */
export async function whatIsHere(move: Move): Promise<Written | undefined> {
  if (!move.needs.written) return undefined
  const chats = await chatsHere(move)
  return {
    ends: Object.fromEntries(chats.map(({ threadId, last, lastId }) => [threadId, { last, lastId }])),
    pages: [],
    things: await thingsHere(move),
  }
}

/** What came since then is added again, and nothing from before. */
export function markFrom(move: Move, then: Written | undefined) {
  forgetWritten(move)
  if (then) write(move, then)
}

/** Keeps what came since, and what the backup has lost. */
export async function keepWritten(move: Move, there: HeldThere) {
  const known = read(move)
  if (!known) return
  const { ends, on } = known
  const { movers, items } = there
  const wasHere = move.journal.read()?.rejoin === true
  const isForgotten =
    items.size > 0 && ((!wasHere && (await isNewFolder(move))) || (movers && (await hasForgotten(move, movers))))
  const isLost = isForgotten ? () => true : lostIn(there.residents, move, known)
  const things =
    known.things && (isForgotten ? stillThere(known.things, there) : await thingsWithout(move, known.things, isLost))
  const pages = known.pages.filter(({ bot, room }) => !isLost(bot ?? room))
  const folder = madeIn(move)
  // The backup took its place already, and the app ended before it knew.
  let now = things && (await thingsHere(move, { again: true }))
  if (things && now && lacksMade(folder, things, now)) {
    await bringBackKept(move, known)
    now = await thingsHere(move, { again: true })
  }
  for (const { threadId, bot, room, last, lastId } of await chatsHere(move)) {
    let from = (!isLost(bot ?? room) && ends[threadId]) || { last: 0, lastId: '' }
    while (from.last !== last || from.lastId !== lastId) {
      const after = `thread=${threadId}&after=${from.last}&id=${encodeURIComponent(from.lastId)}`
      const page = readChatPage(await move.needs.local.json(`/api/cloud-send/chats/rows?${after}`))
      if (!page?.rows.length) break
      const { rows, task, leaf, roomInfo, attachments } = page
      for (const name of attachments) await keepPicture(move, name)
      pages.push({ threadId, ...(room ? { room, roomInfo } : { bot }), task, rows, leaf, sent: from.last > 0 })
      from = { last: page.last, lastId: page.lastId }
    }
    ends[threadId] = from
  }
  const made = things && now && (await keepMade(move, { folder, before: things, now }))
  // Once: with the backup in place, all are off.
  const { wentOn = [], off = wentOn.length ? without(wentOn, await onHere(move)) : [] } = known
  const isOn = made ? [...made] : on
  // It may not have heard yet that they are on.
  write(move, { ends, pages, things, on: isForgotten ? [...(isOn ?? []), ...without(wentOn, off)] : isOn, off })
}

const without = (all: readonly string[], some = all) => all.filter((one) => !some.includes(one))

/**
 * Of a Cloud that was put back to the minutes of a move, nobody knows how far the conversations, files and notes had got, and
 * those of another folder were never there. All of them are added once more, and nothing over what it has itself.
 */
const stillThere = (things: Things, { items }: HeldThere): Things =>
  Object.fromEntries(Object.entries(things).filter(([key]) => items.has(key)))

/**
 * Whose things a backup has lost: a Cloud that was put back to an earlier day lacks bots and rooms that nobody deleted,
 * and would take them away here as well. They count as made here since. After a stay there, some may have been deleted,
 * but never all of them.
 */
function lostIn(there: ReadonlySet<string>, { journal }: Move, { things = {} }: Written) {
  const bots = Object.keys(things).flatMap((key) => /^bot:(.+)$/.exec(key)?.[1] ?? [])
  if (bots.length && !bots.some((id) => there.has(id))) return () => true
  const wasHere = journal.read()?.rejoin === true
  return (owner: string | undefined) => wasHere && owner !== undefined && !there.has(owner)
}

/** The automations that the person has made, switched off or deleted since, and whether each is on. */
export function writtenSwitches(move: Move): Readonly<Record<string, boolean>> {
  const { on = [], off = [] } = read(move) ?? {}
  return Object.fromEntries([...on.map((key) => [key, true]), ...off.map((key) => [key, false])])
}

/** Adds it to what was done on the Cloud. Answers whether nothing is left to add. */
export async function addWritten(move: Move): Promise<boolean> {
  const known = read(move)
  const isAdded = !known || (await addKept(move, known))
  if (isAdded) forgetWritten(move)
  return isAdded
}

/** As it was, with its automations on. */
async function bringBackKept(move: Move, known: Written) {
  if (!(await addKept(move, known))) throw new Error('what was made here could not be added again')
  for (const request of (known.on ?? []).flatMap((key) => switchOn(key) ?? []))
    await move.needs.local.call(request.method, request.route, request.body)
}

async function addKept(move: Move, { pages, things = {} }: Written): Promise<boolean> {
  const { local, written = '' } = move.needs
  try {
    return await addMade(move, { folder: madeIn(move), before: things, chats })
  } catch {
    return false
  }

  async function chats() {
    for (const name of readdirSync(written).filter((name) => name !== ROWS && PICTURE_NAME.test(name))) {
      const { ok } = await local.upload(PICTURE + name, readFileSync(join(written, name)))
      if (!ok) throw new Error('A picture was not taken.')
    }
    for (const page of pages) {
      const { ok, body } = await local.call('POST', '/api/cloud-send/chats', { v: 1, conversations: [page] })
      if (!ok || readTaken(body)?.waiting.size) throw new Error('A conversation was not taken.')
    }
  }
}

export function forgetWritten({ needs: { written } }: Move) {
  if (written) rmSync(written, { recursive: true, force: true })
}

const madeIn = ({ needs: { written = '' } }: Move) => join(written, MADE)

const read = ({ needs: { written } }: Move) =>
  written && existsSync(join(written, ROWS)) ? form(jsonFile(join(written, ROWS)).read()) : undefined

function write({ needs: { written = '' } }: Move, value: Written) {
  mkdirSync(written, { recursive: true, mode: 0o700 })
  jsonFile(join(written, ROWS)).write(value)
}

async function keepPicture(move: Move, name: string) {
  if (!PICTURE_NAME.test(name)) return
  const { local, written = '' } = move.needs
  const bytes = await local.bytes(PICTURE + name).catch((error: unknown) => {
    failAtFirst(move, `a picture could not be kept: ${reasonOf(error)}`)
  })
  if (bytes) writeFileSync(join(written, name), bytes, { mode: 0o600, flush: true })
}

async function chatsHere({ needs: { local } }: Move) {
  return (await readChats({ source: local, scoped: (route) => route })).conversations
}
