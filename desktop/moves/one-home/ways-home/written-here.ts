import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { jsonFile } from '../../../ground/json-file.ts'
import { readChatPage } from '../../cloud-send/chats.ts'
import { readChats } from '../../cloud-send/waiting-chats.ts'
import type { Move } from '../move.ts'
import { keysHere, madeForm, madeHere, makeAgain } from './made-here.ts'

const PICTURE = '/api/cloud-send/chats/attachment/'
const PICTURE_NAME = /^[\w-]{1,80}\.\w{1,10}$/
const ROWS = 'rows.json'

const form = cleaner(
  v.object({
    /** Where each conversation ended, by its newest row's place and id. */
    ends: v.record(v.string(), v.object({ last: v.number(), lastId: v.string() })),
    /** What came since. */
    pages: v.array(v.looseObject({ threadId: v.string() })),
    /** The bots and automations that there were. */
    known: lenient(v.array(v.string())),
    /** Those that came since. */
    made: v.fallback(v.array(madeForm), []),
  }),
)

/*
 * Home again, the person goes on at once, and days later what was done on the ended Cloud takes the place of everything
 * here. What they write until then waits in a folder, and is added again.
 */

/** Notes where each conversation ends, before anybody can go on with it. */
export async function markWritten(move: Move) {
  // A try that was broken off has noted it, and somebody may have written since.
  if (!move.needs.written || read(move)) return
  const chats = await chatsHere(move)
  write(move, {
    ends: Object.fromEntries(chats.map(({ threadId, last, lastId }) => [threadId, { last, lastId }])),
    pages: [],
    known: await keysHere(move.needs.local),
    made: [],
  })
}

/** Keeps what came since. */
export async function keepWritten(move: Move) {
  const known = read(move)
  if (!known) return
  const { ends, pages, made } = known
  const before = pages.length + made.length
  if (known.known) made.push(...(await madeHere(move.needs.local, [...known.known, ...made.map(({ key }) => key)])))
  for (const { threadId, bot, room, last, lastId } of await chatsHere(move)) {
    let from = ends[threadId] ?? { last: 0, lastId: '' }
    while (from.last !== last || from.lastId !== lastId) {
      const after = `thread=${threadId}&after=${from.last}&id=${encodeURIComponent(from.lastId)}`
      const page = readChatPage(await move.needs.local.json(`/api/cloud-send/chats/rows?${after}`))
      if (!page?.rows.length) break
      const { rows, task, leaf, roomInfo, attachments } = page
      for (const name of attachments) await keepPicture(move, name)
      pages.push({ threadId, ...(room ? { room, roomInfo } : { bot }), task, rows, leaf, sent: true })
      from = { last: page.last, lastId: page.lastId }
    }
    ends[threadId] = from
  }
  if (pages.length + made.length > before) write(move, { ...known, ends, pages, made })
}

/** Adds it to what was done on the Cloud. Answers whether nothing is left to add. */
export async function addWritten(move: Move): Promise<boolean> {
  const { local, written = '' } = move.needs
  const known = read(move)
  if (!known) return true
  try {
    if (!(await makeAgain(local, known.made))) return false
    for (const name of readdirSync(written).filter((name) => name !== ROWS && PICTURE_NAME.test(name))) {
      const { ok } = await local.upload(PICTURE + name, readFileSync(join(written, name)))
      if (!ok) return false
    }
    for (const page of known.pages) {
      const { ok } = await local.call('POST', '/api/cloud-send/chats', { v: 1, conversations: [page] })
      if (!ok) return false
    }
  } catch {
    return false
  }
  forgetWritten(move)
  return true
}

export function forgetWritten({ needs: { written } }: Move) {
  if (written) rmSync(written, { recursive: true, force: true })
}

const read = ({ needs: { written } }: Move) =>
  written && existsSync(join(written, ROWS)) ? form(jsonFile(join(written, ROWS)).read()) : undefined

function write({ needs: { written = '' } }: Move, value: NonNullable<ReturnType<typeof read>>) {
  mkdirSync(written, { recursive: true, mode: 0o700 })
  jsonFile(join(written, ROWS)).write(value)
}

async function keepPicture({ needs: { local, written = '' } }: Move, name: string) {
  const bytes = PICTURE_NAME.test(name) && (await local.bytes(PICTURE + name))
  if (bytes) writeFileSync(join(written, name), bytes, { mode: 0o600 })
}

async function chatsHere({ needs: { local } }: Move) {
  return (await readChats({ source: local, scoped: (route) => route })).conversations
}
