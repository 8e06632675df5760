import * as v from 'valibot'
import { listOf, whole } from '../../cloud/clouds/forms.ts'
import { cleaner, isRecord } from '../../ground/forms.ts'
import { aboutKind, isSendKind } from './kinds.ts'
import { emptyResult, type SendOutcome } from './outcome.ts'
import { NO_COUNTS } from './send-counts.ts'
import type { RecordMaps, RecordValues, SentPair } from './send-record.ts'

/** What is kept of one Cloud, in memory. */
export interface RecordEntry {
  readonly maps: { readonly [Name in keyof RecordMaps]: Map<string, RecordMaps[Name]> }
  readonly values: { -readonly [Name in keyof RecordValues]: RecordValues[Name] }
}

interface MapForm<Value> {
  readonly isKey: (key: string) => boolean
  /** Nothing when it is malformed: that entry alone is left out. */
  readonly read: (value: unknown) => Value | undefined
}

const fits = (form: RegExp) => (key: string) => form.test(key)
const anyKey = () => true
const botKey = fits(/^bot:[\w-]{1,128}$/)
const thread = fits(/^[\w-]{1,200}$/)
const onlyTrue = (value: unknown) => (value === true ? value : undefined)
/** By hand, since a home can have a hundred thousand files. */
const textOf = (form: RegExp) => (value: unknown) => (typeof value === 'string' && form.test(value) ? value : undefined)
const count = whole(0, Number.MAX_SAFE_INTEGER)
/** No entry's name means anything to it, also "constructor" and "__proto__". */
function readMap<Value>(given: unknown, { isKey, read }: MapForm<Value>): Map<string, Value> {
  const map = new Map<string, Value>()
  for (const [key, value] of isRecord(given) ? Object.entries(given) : []) {
    const known = isKey(key) ? read(value) : undefined
    if (known !== undefined) map.set(key, known)
  }
  return map
}

const sentPair = cleaner(v.tuple([v.string(), v.string()]))
const verified = cleaner(
  v.looseObject({
    newest: v.string(),
    rows: count,
    there: count,
    leaf: v.exactOptional(v.string()),
    theirLeaf: v.exactOptional(v.string()),
  }),
)
const isAutomationKey = (key: string) => {
  const kind = key.slice(0, key.indexOf(':'))
  return isSendKind(kind) && aboutKind(kind).automation === true && aboutKind(kind).key.test(key)
}

export const MAPS: { readonly [Name in keyof RecordMaps]: MapForm<RecordMaps[Name]> } = {
  sent: {
    isKey: anyKey,
    read: (value) => (isRecord(value) ? readMap<SentPair>(value, { isKey: anyKey, read: sentPair }) : undefined),
  },
  cameHome: {
    isKey: anyKey,
    read: (value) => (isRecord(value) ? readMap(value, { isKey: anyKey, read: textOf(/^/) }) : undefined),
  },
  off: { isKey: anyKey, read: cleaner(v.picklist(['you', 'removed'])) },
  chats: {
    isKey: thread,
    read: cleaner(v.union([v.literal('removed'), v.object({ after: count, id: v.string() })])),
  },
  created: { isKey: botKey, read: onlyTrue },
  creating: { isKey: botKey, read: textOf(/^/) },
  unfinished: { isKey: anyKey, read: cleaner(v.array(v.string())) },
  files: { isKey: (path) => path.length <= 4_096, read: textOf(/^[0-9a-f]{64}$/) },
  on: { isKey: isAutomationKey, read: cleaner(v.boolean()) },
  verified: { isKey: thread, read: verified },
  stamped: { isKey: thread, read: onlyTrue },
  archived: { isKey: botKey, read: onlyTrue },
  handedEvents: { isKey: isAutomationKey, read: onlyTrue },
  shortChats: { isKey: thread, read: onlyTrue },
  missingAttachments: { isKey: anyKey, read: cleaner(v.union([v.literal(true), v.literal('too big')])) },
}

const outcome = v.fallback(
  v.nullable(
    v.pipe(
      v.looseObject({ at: count, reason: v.fallback(v.string(), ''), result: v.looseObject({}) }),
      v.transform((one) => ({ ...one, result: { ...emptyResult(), ...one.result } }) as SendOutcome),
    ),
  ),
  null,
)
const someCount = v.fallback(count, 0)
const counts = v.fallback(
  v.object({
    bots: someCount,
    updatedBots: someCount,
    skills: someCount,
    logins: someCount,
    settings: someCount,
    onePassword: v.fallback(v.boolean(), false),
    chats: v.fallback(v.object({ conversations: someCount, messages: someCount }), NO_COUNTS.chats),
  }),
  NO_COUNTS,
)
const LIST_MAX = 200
/** The first of the entries that fit. */
const firstOf = <Entry extends v.GenericSchema>(entry: Entry) =>
  v.pipe(
    v.fallback(listOf(entry, Number.POSITIVE_INFINITY), []),
    v.transform((entries) => entries.slice(0, LIST_MAX)),
  )
const connection = v.pipe(v.string(), v.regex(/^(mcp:[a-z][a-z0-9_-]{0,31}|key:\w{1,40}|composio|highlevel)$/))
const handedOver = v.looseObject({
  id: v.string(),
  label: v.fallback(v.string(), ''),
  digest: v.string(),
  unsure: v.exactOptional(v.literal(true)),
})

const values = v.object({
  environmentId: v.fallback(v.nullable(v.string()), null),
  from: v.fallback(v.nullable(v.string()), null),
  passes: v.fallback(count, 0),
  dismissed: v.fallback(v.string(), ''),
  last: outcome,
  whole: outcome,
  arrived: counts,
  release: firstOf(handedOver),
  keptThere: v.pipe(
    firstOf(connection),
    v.transform((ids) => [...new Set(ids)]),
  ),
})

const MAP_NAMES = Object.keys(MAPS) as readonly (keyof RecordMaps)[]
const VALUE_NAMES = Object.keys(values.entries) as readonly (keyof RecordValues)[]
export const isMapName = (name: unknown): name is keyof RecordMaps => MAP_NAMES.includes(name as keyof RecordMaps)
export const isValueName = (name: unknown): name is keyof RecordValues =>
  VALUE_NAMES.includes(name as keyof RecordValues)

/** One Cloud's entry in the file. What is missing or malformed in it begins anew, each thing by itself. */
export function readEntry(given: object = {}): RecordEntry {
  const fields: Readonly<Record<string, unknown>> = { ...given }
  const maps = Object.fromEntries(MAP_NAMES.map((name) => [name, readMap<unknown>(fields[name], MAPS[name])]))
  const all = Object.fromEntries(VALUE_NAMES.map((name) => [name, fields[name] ?? null]))
  return { maps: maps as unknown as RecordEntry['maps'], values: v.parse(values, all) }
}

/** The other way round. */
export const writtenEntry = ({ maps, values }: RecordEntry) => ({
  ...Object.fromEntries(MAP_NAMES.map((name) => [name, written(maps[name])])),
  ...values,
})
export const written = (value: unknown): unknown =>
  value instanceof Map ? Object.fromEntries([...value].map(([key, one]) => [key, written(one)])) : value
