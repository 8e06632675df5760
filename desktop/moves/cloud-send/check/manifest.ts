import * as v from 'valibot'
import { listOf, whole } from '../../../cloud/clouds/forms.ts'
import { cleanerInTurns, fittingInTurns, lenient } from '../../../ground/forms.ts'
import { isSendKind, type SendKind } from '../kinds.ts'

/** Asks for all but files and attachments, which take long to read through. */
export const MANIFEST_WITHOUT_FILES = '/api/cloud-send/manifest?attachments=0&files=0'

const list = <Entry extends v.GenericSchema>(entry: Entry) =>
  v.fallback(v.optional(listOf(entry, Number.POSITIVE_INFINITY), []), [])
const texts = list(v.string())
const text = v.fallback(v.optional(v.string(), ''), '')
const parts = v.fallback(v.optional(v.record(v.string(), v.string()), {}), {})

const file = v.object({ path: v.string(), size: v.fallback(whole(0, Number.MAX_SAFE_INTEGER), 0), sha256: v.string() })
const conversation = v.object({
  threadId: v.string(),
  bot: lenient(v.string()),
  room: lenient(v.string()),
  rows: lenient(whole(0, Number.MAX_SAFE_INTEGER)),
  newest: lenient(v.string()),
  leaf: lenient(v.string()),
  settings: v.fallback(v.optional(v.record(v.string(), v.unknown()), {}), {}),
})
const manifest = v.objectAsync({
  items: list(
    v.object({
      key: v.string(),
      kind: v.custom<SendKind>(isSendKind),
      label: text,
      id: lenient(v.string()),
      bot: lenient(v.string()),
      parts,
    }),
  ),
  vault: v.fallback(v.optional(v.literal(1)), undefined),
  memory: list(v.object({ bot: v.string(), path: v.string(), hash: text, lines: lenient(v.array(v.string())) })),
  journal: list(v.object({ bot: v.string(), ids: texts })),
  learned: texts,
  forgotten: texts,
  teams: list(v.object({ section: v.string(), context: texts, memory: texts })),
  rooms: list(v.object({ id: v.string(), name: text, members: texts, threads: texts })),
  connections: texts,
  conversations: v.fallbackAsync(v.optionalAsync(fittingInTurns(conversation), []), []),
  /** Missing where a server was asked to leave them out. */
  files: lenient(listOf(file, Number.POSITIVE_INFINITY)),
  runs: list(v.object({ id: v.string(), routine: v.string() })),
  automations: list(
    v.object({
      key: v.string(),
      on: v.boolean(),
      /** It runs there with fewer rights. */
      confined: v.fallback(v.optional(v.boolean(), false), false),
    }),
  ),
  attachments: texts,
})

/** All that a server holds of what a move carries. */
export type MoveManifest = v.InferOutput<typeof manifest>
export type ConversationHead = v.InferOutput<typeof conversation>
export const readManifest = cleanerInTurns(manifest)
