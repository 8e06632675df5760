import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { List } from './listed.ts'

export const skills: List = ({ workspace: { bots, skills } }) =>
  bots.all().flatMap((bot) =>
    skills(bot.id)
      .all()
      .map(({ id, text, enabled }) => ({
        key: itemKey.skill(bot.id, id),
        kind: 'skill',
        label: id,
        id,
        bot: bot.id,
        parts: () => ({ text, on: enabled }),
      })),
  )
