import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { isRecord } from '../../../ground/forms.ts'
import { itemKey, MOVE_BOT_PARTS } from '../kinds.ts'
import { COPIES_ROUTE, readCopy } from '../own-copy.ts'
import type { Pass } from '../pass.ts'

type MovePart = keyof typeof MOVE_BOT_PARTS
const isMovePart = (part: string): part is MovePart => Object.hasOwn(MOVE_BOT_PARTS, part)

/** Sets those fields of a bot that only a move carries. Answers the refusal, if there was one. */
export async function sendMoveFields(
  { source, session }: Pass,
  bot: string,
  parts: readonly string[],
): Promise<CloudAnswer | undefined> {
  const asked = parts.filter(isMovePart)
  if (!asked.length) return undefined
  const key = itemKey.bot(bot)
  const mine = await readCopy(source, key)
  const fields = isRecord(mine?.record) ? mine.record : {}
  // Null takes away there what this computer doesn't have.
  const record = Object.fromEntries(
    asked.flatMap((part) => MOVE_BOT_PARTS[part].map((name) => [name, fields[name] ?? null])),
  )
  const answer = await session.call('PUT', COPIES_ROUTE, {
    v: 1,
    key,
    dataDir: mine?.dataDir ?? '-',
    record,
    computer: mine?.computer,
    sourceDefault: fields.defaultBot ? true : undefined,
  })
  return answer.ok ? undefined : answer
}
