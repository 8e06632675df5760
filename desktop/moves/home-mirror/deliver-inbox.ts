import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import type { CloudAnswer } from '../../cloud/sessions/owner-session.ts'
import { cleaner, isRecord, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { errorIn, failedBy, type ServerHere } from './answers.ts'
import { type BothSides, bringAttachment, missingHere } from './attachments.ts'

const ROUTE = '/api/home-lease/inbox'
/** My Cloud answers sooner, once something is written. */
const WAIT_MS = 45_000
const ID = '[\\w-]{1,128}'
/** What may be asked of this computer's server in the person's name, whoever filled the inbox. */
const MESSAGES = new RegExp(`^(/api/bots/${ID})/messages(/guarded|/${ID}/edit)?$|^(/api/groups/${ID})/messages$`)
/** It only rests, is busy, or has just started and knows nobody yet. */
const PASSING = [401, 403, 409, 429]

const folder = lenient(
  v.pipe(
    v.string(),
    v.nonEmpty(),
    // No path is longer, and the next line would take hours for one of a few megabytes.
    v.maxLength(4_096),
    v.transform((path) => path.replace(/[\\/]+$/, '')),
  ),
)
const entry = v.object({ id: v.string(), path: v.string(), body: v.custom<object>(isRecord) })
const inbox = cleaner(v.object({ dataDir: folder, entries: listOf(entry, Number.POSITIVE_INFINITY) }))
const about = cleaner(v.object({ dataDir: folder }))

/** Who is spoken to, and in which conversation; a bot's own chat when none is named. */
interface Conversation {
  readonly owner: string | undefined
  readonly thread: unknown
}

/**
 * Gives this computer's bots what the person wrote to them on My Cloud's page, in the order in which it was written.
 * With `wait`, My Cloud answers once there is something.
 */
export async function deliverInbox({
  holder,
  wait = false,
  isOn = () => true,
  log,
  ...sides
}: BothSides & { readonly holder: string; readonly wait?: boolean; readonly isOn?: () => boolean; readonly log: Log }) {
  const { session, local } = sides
  const route = `${ROUTE}?holder=${encodeURIComponent(holder)}${wait ? '&wait=1' : ''}`
  const answer = await session.call('GET', route, undefined, { timeoutMs: WAIT_MS })
  if (answer.own && (answer.status === 409 || answer.status === 404)) return { held: false, delivered: 0, waiting: 0 }
  const read = answer.ok ? inbox(answer.body) : undefined
  if (!read) throw failedBy(answer, 'My Cloud did not hand over what was written there.')

  // Somebody else answers what came so late.
  if (!isOn()) return { held: true, delivered: 0, waiting: 0 }

  const ack: string[] = []
  const waiting: Conversation[] = []
  const from = read.dataDir
  const to = from !== undefined && read.entries.length ? await folderHere(local) : undefined
  for (const { id, path, body } of read.entries) {
    const [isMessage, bot, , room] = MESSAGES.exec(path) ?? []
    if (!isMessage) {
      log(`home mirror: something written on My Cloud was not for a conversation (${sentence(path)}); left out`)
      ack.push(id)
      continue
    }
    const conversation = { owner: bot ?? room, thread: Object(body).threadId }
    // "No, don't" must never overtake "Send it".
    if (waiting.some((other) => isSame(other, conversation)) || !(await isTaken(path, body))) {
      waiting.push(conversation)
      continue
    }
    ack.push(id)
  }
  if (ack.length) {
    const heard = await session.call('POST', ROUTE, { v: 1, holder, ack })
    if (!heard.ok && heard.status !== 409) throw failedBy(heard, 'My Cloud did not hear what this computer sent.')
  }
  return { held: true, delivered: ack.length, waiting: waiting.length }

  /** Whether this computer is done with it. What it refuses for good is never asked again. */
  async function isTaken(path: string, body: object): Promise<boolean> {
    const sent = from === undefined || to === undefined ? body : await withAttachments(sides, { body, from, to })
    const { ok, status, ...said } = await local.call('POST', path, sent).catch(() => NO_ANSWER)
    if (ok) return true
    if (status < 400 || status >= 500 || PASSING.includes(status)) return false
    log(`home mirror: this computer refused something written on My Cloud (${errorIn(said) ?? status})`)
    return true
  }
}

const NO_ANSWER: CloudAnswer = { ok: false, status: 0, own: false, body: null }

const isSame = (one: Conversation, other: Conversation) =>
  one.owner === other.owner && (!one.thread || !other.thread || one.thread === other.thread)

async function folderHere(local: ServerHere) {
  const answer = await local.call('GET', '/api/cloud-send/chats').catch(() => NO_ANSWER)
  return answer.ok ? about(answer.body)?.dataDir : undefined
}

/** Attachments lie in another folder here. One that doesn't come is simply missing. */
async function withAttachments(sides: BothSides, { body, from, to }: { body: object; from: string; to: string }) {
  const path = new RegExp(
    `${RegExp.escape(from)}[\\\\/]attachments[\\\\/]([A-Za-z0-9-]{1,80}\\.[A-Za-z0-9]{1,10})`,
    'g',
  )
  const names = new Set<string>()
  const separator = to.includes('\\') ? '\\' : '/'
  const moved = inTexts(body, (text) =>
    text.replace(path, (_, name) => {
      names.add(name)
      return [to, 'attachments', name].join(separator)
    }),
  )
  const missing = await missingHere(sides, [...names]).catch(() => [...names])
  for (const name of missing) await bringAttachment(sides, name).catch(() => {})
  return moved
}

function inTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map((one) => inTexts(one, change))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, inTexts(one, change)]))
}
