import * as v from 'valibot'
import { listOf, whole } from '../../../cloud/clouds/forms.ts'
import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { type Clock, realClock } from '../../../ground/clock.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { type BotFile, bytesByBot, FILES_ROUTE, fileBot, filesThere, readFiles } from '../bot-file.ts'
import { attachmentsHere } from '../chat-attachments.ts'
import type { FileThere } from '../kept-both.ts'
import { CloudSendError, failureOf, refusal } from '../outcome.ts'
import type { Pass } from '../pass.ts'
import type { SendRecord } from '../send-record.ts'
import { type FileTarget, planFiles } from './file-plan.ts'
import { type CloudRoom, makeRoom } from './room.ts'

/** The most that one request carries. */
const PART_BYTES = 8 * 1024 ** 2
/** A file's copy has to grow: this many answers without it, and something is wrong there. */
const STILL_MAX = 3
const REQUESTS_MAX = 100_000
const LOCAL_LISTING_MS = 600_000
const NAMES_AT_ONCE = 2_000

const size = whole(0, Number.MAX_SAFE_INTEGER)
const missing = cleaner(v.object({ missing: listOf(v.string(), 1_000_000) }))
const uploaded = cleaner(v.object({ received: lenient(size), conflict: lenient(v.literal(true)) }))

/** Takes the bots' files across, with room made for them. One that fails keeps no other from going. */
export async function sendFiles(pass: Pass, { room, clock = realClock }: { room?: CloudRoom; clock?: Clock } = {}) {
  const { result, record, source } = pass
  const moving = new Set((await pass.movedBots()).map(({ id }) => id))
  const mine = readFiles(await source.json(pass.scoped(FILES_ROUTE), { timeoutMs: LOCAL_LISTING_MS })).files
  const here = mine.filter(({ path }) => moving.has(fileBot(path) ?? ''))
  const bytes = bytesByBot(here)
  // A bot without files is still asked about once, for the free space.
  const asked: [string | undefined, number][] = bytes.size ? [...bytes] : [[moving.values().next().value, 0]]
  const there = []
  for (const [bot, size] of pass.team ? asked.slice(0, 1) : asked) there.push(await filesThere(pass, bot, size))

  const space = there.findLast((one) => one.space)?.space
  for (const file of there.flatMap(({ files }) => files)) {
    if (record.get('unfinished', fileKey(file.path))?.includes(file.sha256)) recordFile(record, file)
  }
  const plan = planFiles({
    here,
    there: there.flatMap(({ files }) => files),
    put: { get: (path) => record.get('files', path) },
    label: pass.computer,
  })
  const sent = { sent: 0, kept: 0 }
  result.files = sent
  const needed = plan.files.reduce((sum, file) => sum + file.size, 0) + (await attachmentBytes(pass))
  if (space && needed > 0) {
    const [quickest] = asked.toSorted(([, a], [, b]) => a - b)[0] ?? []
    const free = async () => (await filesThere(pass, quickest, bytes.get(quickest ?? '') ?? 0)).space?.freeBytes
    const error = await makeRoom(needed, { space, ...(room && { room }), free, clock })
    if (error) {
      result.failed.push({ key: 'files', kind: 'files', label: 'Files', error })
      return
    }
  }

  const total = plan.files.length
  if (total) pass.progress(0, total)
  else pass.progress()
  for (const [at, file] of plan.files.entries()) {
    try {
      const { to, beside } = await sendFile(pass, file, plan.targets(file))
      recordFile(record, { path: to, sha256: file.sha256 })
      sent.sent += 1
      if (beside) sent.kept += 1
    } catch (error) {
      const label = file.path.slice(file.path.lastIndexOf('/') + 1)
      result.failed.push(failureOf({ key: fileKey(file.path), kind: 'files', label }, error, NOT_TAKEN))
    }
    pass.progress(at + 1, total)
  }
}

/** It lies there, and is the move's. */
function recordFile(record: SendRecord, { path, sha256 }: FileThere) {
  record.put('files', path, sha256)
  record.put('unfinished', fileKey(path), undefined)
}
const fileKey = (path: string) => `file:${path}`
const NOT_TAKEN = 'My Cloud could not take this file.'

/** Sends what the Cloud's copy still lacks, part by part. Answers where the file landed. */
async function sendFile({ source, session, record }: Pass, file: BotFile, targets: Generator<FileTarget>) {
  const next = () => {
    const target = targets.next().value as FileTarget
    // If the answer never comes, either of them may lie there, and both are the move's.
    record.put('unfinished', fileKey(target.to), [target.replaces ?? [], file.sha256].flat())
    return target
  }
  let target = next()
  let offset = 0
  let most = -1
  let still = 0
  for (let request = 0; request < REQUESTS_MAX && still < STILL_MAX; request += 1) {
    const bytes = await readPart(source, file, offset)
    const answer = await session.upload(uploadRoute(file, target, offset), bytes, 'application/octet-stream')
    if (answer.status === 201) return target
    const said = answer.ok || answer.status === 409 ? uploaded(answer.body) : undefined
    if (said?.conflict && answer.status === 409) {
      record.put('unfinished', fileKey(target.to), undefined)
      target = next()
    } else if (said?.received !== undefined) offset = Math.min(said.received, file.size)
    else throw refusedOf(answer)

    still = offset > most ? 0 : still + 1
    most = Math.max(most, offset)
  }
  throw new CloudSendError('refused', NOT_TAKEN)
}

const refusedOf = (answer: CloudAnswer) => new CloudSendError('refused', refusal(answer, NOT_TAKEN))

function uploadRoute(file: BotFile, { to, replaces }: FileTarget, offset: number): string {
  const query = new URLSearchParams({
    path: to,
    size: String(file.size),
    sha256: file.sha256,
    offset: String(offset),
    mode: replaces === undefined ? 'new' : 'replace',
    ...(replaces !== undefined && { expect: replaces }),
  })
  return `${FILES_ROUTE}?${query}`
}

async function readPart(source: Pass['source'], { path, size }: BotFile, offset: number): Promise<Uint8Array> {
  const length = Math.min(PART_BYTES, size - offset)
  if (length === 0) return new Uint8Array()
  const route = `${FILES_ROUTE}?path=${encodeURIComponent(path.toWellFormed())}&offset=${offset}&length=${length}`
  const bytes = await source.bytes(route).catch(() => undefined)
  if (bytes?.length !== length) throw new CloudSendError('local', 'This file could not be read on this computer.')
  return bytes
}

/** How much room the attachments will need that the conversations still have to bring. */
async function attachmentBytes(pass: Pass): Promise<number> {
  const sizes = await attachmentsHere(pass)
  const names = [...sizes.keys()].filter((name) => pass.record.get('missingAttachments', name) !== 'too big')
  let bytes = 0
  for (let at = 0; at < names.length; at += NAMES_AT_ONCE) {
    const body = { names: names.slice(at, at + NAMES_AT_ONCE) }
    const answer = await pass.session.call('POST', '/api/cloud-send/chats/attachments', body)
    const lacking = (answer.ok && missing(answer.body)?.missing) || []
    for (const name of new Set(lacking)) bytes += sizes.get(name) ?? 0
  }
  return bytes
}
