import { hash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFile } from '../../../ground/json-file.ts'
import { createCarriers } from '../../cloud-send/carriers.ts'
import { aboutKind, type SendKind, type SendSummary } from '../../cloud-send/kinds.ts'
import { summaryRoute } from '../../cloud-send/one-pass.ts'
import { emptyResult, mayPass } from '../../cloud-send/outcome.ts'
import { runPass } from '../../cloud-send/send-pass.ts'
import { createSendRecords } from '../../cloud-send/send-records.ts'
import { type AskSource, createSource } from '../../cloud-send/source.ts'
import { readSummary } from '../../cloud-send/summary.ts'
import type { CloudAnswer, OwnerSession } from '../../cloud-sessions/owner-session.ts'
import type { Move } from '../move.ts'

/** Keys, sign-ins and the settings of this computer need no keeping. */
const KEPT: ReadonlySet<SendKind> = new Set<SendKind>([
  ...(['bot', 'skill', 'library-skill', 'imported-skill'] as const),
  ...(['routine', 'call', 'webhook', 'app-event'] as const),
])
const LISTING = 'listing.json'
const SENT = 'sent.json'

/*
 * Bots, skills and automations that were made here wait in a folder while a backup takes the place of everything: each
 * answer that a send would read of them. Afterwards a send reads them there, and brings them to this computer again.
 */

/** The keys of all that is here; nothing when its server doesn't say. */
export async function thingsHere(move: Move): Promise<string[] | undefined> {
  const listed = readSummary(await move.needs.local.json(summaryRoute(true)))
  return listed && [...listed.items.keys()]
}

/** Keeps what was made since these were all. Answers which of its automations are on. */
export async function keepMade(move: Move, folder: string, before: readonly string[]): Promise<readonly string[]> {
  const { local } = move.needs
  rmSync(folder, { recursive: true, force: true })
  const listing = await local.json(summaryRoute(true))
  const here = madeSince(listing, before)
  if (!here?.items.size) return []

  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const records = createSendRecords({ path: join(folder, SENT), log: move.log, files: NOWHERE })
  const { failed } = await carry(move, {
    here,
    session: TAKES_ALL,
    records,
    async ask(route, options) {
      const bytes = await local.bytes(route, options)
      if (!bytes) return new Response(null, { status: 404 })
      writeFileSync(answerIn(folder, route), bytes, { mode: 0o600 })
      return new Response(new Uint8Array(bytes))
    },
  })
  const [first] = failed
  if (first) throw new Error(`${first.label} could not be kept: ${first.error}`)
  // Last: with it, everything is there.
  jsonFile(join(folder, LISTING)).write(listing)
  return [...records.cloud(HERE).all('on')].flatMap(([key, on]) => (on ? key : []))
}

/** Whether some of what is kept isn't here any more, or is still on its way back. */
export function lacksMade(folder: string, before: readonly string[], here: readonly string[]): boolean {
  const kept = readMade(folder, before)
  if (!kept) return false
  return (
    readdirSync(folder).some((name) => name.startsWith(SENT)) || !kept.items.keys().every((key) => here.includes(key))
  )
}

/** Brings back what is kept, with its conversations between the bots and their automations. Answers whether it is done. */
export async function addMade(
  move: Move,
  { folder, before, chats }: { folder: string; before: readonly string[]; chats: () => Promise<void> },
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
  const { failed } = await carry(move, {
    here,
    chats,
    session: {
      ...TAKES_ALL,
      call: (...asked) => heard(local.call(...asked)),
      upload: (route, bytes, type) => heard(local.upload(route, new Uint8Array(bytes), type)),
    },
    records: createSendRecords({ path: join(folder, SENT), log: move.log }),
    async ask(route) {
      const file = answerIn(folder, route)
      return existsSync(file) ? new Response(readFileSync(file)) : new Response(null, { status: 404 })
    },
  })
  for (const { label, error } of failed) move.log(`one home: ${label} did not come back yet (${error})`)
  return !isTroubled && !failed.some(({ key }) => key === 'files' || key === 'chats')
}

async function carry(
  { t }: Move,
  {
    here,
    ask,
    session,
    records,
    chats = async () => {},
  }: {
    readonly here: SendSummary
    readonly ask: AskSource
    readonly session: OwnerSession
    readonly records: ReturnType<typeof createSendRecords>
    readonly chats?: () => Promise<void>
  },
) {
  const result = emptyResult(true)
  const nothing = async () => {}
  const carriers = { ...createCarriers(), connections: async () => null, chats }
  // One pass takes no automation of a bot that it makes.
  const passes = [
    { isLast: false, carriers },
    { isLast: true, carriers: { ...carriers, memory: nothing, chats: nothing } },
  ]
  for (const { isLast, carriers } of passes) {
    const items = new Map([...here.items].filter(([, { kind }]) => Boolean(aboutKind(kind).automation) === isLast))
    await runPass({
      source: createSource({ ask, secret: () => Promise.reject(new Error('Keys stay where they are.')) }),
      session,
      carriers,
      record: () => records.cloud(HERE),
      here: { ...here, items },
      result,
      keys: null,
      force: [],
      move: true,
      final: true,
      some: false,
      files: !isLast,
      whole: true,
      t,
      meet: nothing,
      progress() {},
      chatsBegin() {},
    })
  }
  return result
}

function madeSince(listing: unknown, before: readonly string[]): SendSummary | undefined {
  const listed = readSummary(listing)
  const known = new Set(before)
  return (
    listed && {
      ...listed,
      items: new Map([...listed.items].filter(([key, { kind }]) => KEPT.has(kind) && !known.has(key))),
    }
  )
}
const readMade = (folder: string, before: readonly string[]) =>
  existsSync(join(folder, LISTING)) ? madeSince(jsonFile(join(folder, LISTING)).read(), before) : undefined
const answerIn = (folder: string, route: string) => join(folder, hash('sha256', route).slice(0, 32))

const HERE = 'here'
const NOWHERE = { write() {}, replace() {}, remove() {} }
const EMPTY = { v: 1, items: [], files: [], conversations: [], chats: 1, vault: 1 }
const taken = (status: number, body: object = EMPTY): CloudAnswer => ({ ok: true, own: true, status, body })

/** A place without anything that takes whatever comes, and keeps none of it: what goes there has been read. */
const TAKES_ALL: OwnerSession = {
  origin: HERE,
  call: async () => taken(200),
  async upload(route, bytes) {
    const about = new URLSearchParams(route.split('?')[1])
    const received = Number(about.get('offset')) + bytes.length
    return received < Number(about.get('size')) ? taken(200, { received }) : taken(201)
  },
  fetch: () => Promise.reject(new Error('Nothing is downloaded.')),
  async close() {},
}
