import { isRecord } from '../../ground/forms.ts'
import { BOT_PARTS } from './kinds.ts'

/** What a bot may do without asking. */
export const ACCESS: readonly string[] = BOT_PARTS.access
/** Where a body has it: a bot's record, or what holds in a single conversation. */
const HOLDS_RIGHTS: ReadonlySet<string> = new Set(['record', 'conversations', 'settings', 'task'])

/** What somebody allowed a bot elsewhere was never meant for this computer. */
export function withoutRights(body: unknown, rights = ACCESS): unknown {
  if (Array.isArray(body)) return body.map((one) => withoutRights(one, rights))
  if (!isRecord(body)) return body
  const fields = Object.entries(body).filter(([name]) => !rights.includes(name))
  return Object.fromEntries(
    fields.map(([name, value]) => [name, HOLDS_RIGHTS.has(name) ? withoutRights(value, rights) : value]),
  )
}
