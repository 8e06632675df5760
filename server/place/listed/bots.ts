import { createHash } from 'node:crypto'
import { BOT_PARTS, itemKey, MOVE_BOT_PARTS, PICTURE_PART } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { Bot } from '../../workspace/bots.ts'
import type { List } from './listed.ts'

export const bots: List = ({ workspace: { bots, attachments } }, { move }) => {
  const parts = Object.entries(move ? { ...BOT_PARTS, ...MOVE_BOT_PARTS } : BOT_PARTS)
  /** Each place keeps the same picture under a name of its own. */
  const picture = ({ avatarUrl }: Bot) => {
    const bytes = typeof avatarUrl === 'string' && attachments.read(avatarUrl.split('/').at(-1) ?? '')
    return bytes ? createHash('sha256').update(bytes).digest('hex') : undefined
  }
  return bots.all().map((bot) => ({
    key: itemKey.bot(bot.id),
    kind: 'bot',
    label: bot.name,
    id: bot.id,
    parts: () => ({
      ...Object.fromEntries(
        parts.map(([part, fields]) => [part, Object.fromEntries(fields.map((field) => [field, bot[field]]))]),
      ),
      [PICTURE_PART]: picture(bot),
    }),
  }))
}
