import * as v from 'valibot'
import { cleaner, isRecord, lenient, withoutMissing } from '../../ground/forms.ts'
import { aboutKind, isSendKind, type SendItem, type SendKind, type SendSummary } from './kinds.ts'

const ITEMS_MAX = 200_000
const PART = /^[a-z]{1,20}$/
const HASH = /^[\w:.-]{1,80}$/

const text = (most: number) =>
  v.pipe(
    v.string(),
    v.transform((value) => value.slice(0, most)),
  )
const some = v.pipe(text(200), v.nonEmpty())
const yes = v.fallback(
  v.pipe(
    v.literal(1),
    v.transform(() => true),
  ),
  false,
)

const summary = cleaner(
  v.object({
    v: v.literal(1),
    items: v.array(v.unknown()),
    appVersion: v.fallback(v.nullable(text(40)), null),
    chats: yes,
    vault: yes,
  }),
)
const item = cleaner(
  v.object({
    key: v.string(),
    kind: v.custom<SendKind>(isSendKind),
    label: v.fallback(text(200), ''),
    detail: lenient(some),
    id: lenient(v.pipe(v.string(), v.maxLength(300))),
    bot: lenient(v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))),
    // A part may be called "constructor", which no object's form lets through.
    parts: v.pipe(
      v.custom<object>(isRecord),
      v.transform((parts) => new Map(Object.entries(parts).filter(isPart))),
    ),
    returning: lenient(v.literal(true)),
  }),
)
const isPart = (part: [string, unknown]): part is [string, string] =>
  PART.test(part[0]) && typeof part[1] === 'string' && HASH.test(part[1])

/** What a server lists for a send, or nothing. A malformed item leaves the others standing. */
export function readSummary(value: unknown): SendSummary | undefined {
  const read = summary(value)
  if (!read) return undefined
  const items = new Map<string, SendItem>()
  for (const entry of read.items.slice(0, ITEMS_MAX)) {
    const one = item(entry)
    const named = one && aboutKind(one.kind).key.exec(one.key)
    if (named) items.set(one.key, { ...withoutMissing(one), ...named.groups })
  }
  const { appVersion, chats, vault } = read
  return { appVersion, items, chats, vault }
}

/** The ids of the bots that a server lists. */
export const botsAmong = (items: SendSummary['items']) =>
  new Set([...items.values()].flatMap(({ kind, id }) => (kind === 'bot' && id) || []))
