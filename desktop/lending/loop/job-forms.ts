import * as v from 'valibot'
import { cleaner, isRecord } from '../../ground/forms.ts'
import { uuid } from '../grants/grant.ts'
import { ACTIONS, type SharedOperation } from '../job.ts'
import { mcpServer } from '../jobs/mcp/mcp-server.ts'

const text = (most: number) => v.optional(v.pipe(v.string(), v.maxLength(most)))
const record = v.custom<Readonly<Record<string, unknown>>>(isRecord)
const id = v.pipe(v.string(), v.minLength(1), v.maxLength(128))

const isMcp = (action: string) => action.startsWith('mcp_')

const fields = v.strictObject({
  computer_id: v.string(),
  action: v.picklist(ACTIONS),
  folder_id: v.optional(uuid),
  path: text(2_048),
  content: text(350_000),
  encoding: v.optional(v.picklist(['utf8', 'base64'])),
  expected_sha256: v.optional(v.pipe(v.string(), v.regex(/^[\da-f]{64}$/))),
  old_text: text(350_000),
  new_text: text(350_000),
  command: text(8_000),
  timeout_seconds: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(900))),
  tool_name: text(256),
  arguments: v.optional(record),
  server: v.optional(mcpServer),
  caller: v.optional(v.strictObject({ botId: id, threadId: id })),
})
const operation = v.pipe(
  fields,
  v.check(({ action, server }) => isMcp(action) === (server !== undefined)),
  v.check(({ action, caller }) => caller === undefined || action === 'mcp_call'),
)
/** Refuses what is malformed, and nothing else: what may be done is for the grant to say. */
const readOperation = cleaner(operation)

export const readSharedOperation = (value: unknown, computerId: string): SharedOperation | undefined => {
  const read = readOperation(value)
  return read?.computer_id === computerId ? read : undefined
}

const pollForm = cleaner(v.object({ job: v.nullish(v.looseObject({ id: v.unknown() })) }))
export const readPolled = (answer: unknown) => pollForm(answer)?.job ?? undefined
export const isActive = (answer: unknown) => v.is(v.looseObject({ active: v.literal(true) }), answer)

/** What would hide in a name, or turn around what is read after it. */
const UNSEEN = /[\p{Cc}\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/u
const by = v.object({
  name: v.pipe(
    v.string(),
    v.transform((name) => name.trim().replace(/\s+/g, ' ')),
    v.nonEmpty(),
    v.check((name) => [...name].length <= 80 && !UNSEEN.test(name)),
  ),
  color: v.fallback(v.optional(v.pipe(v.string(), v.regex(/^[a-z]{1,16}$/))), undefined),
})
export type ActingBot = v.InferOutput<typeof by>
/** The bot for which a Cloud says that a job is; nothing when the person couldn't be shown its name. */
export const readActingBot = cleaner(by)
