import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import { type Rows, row } from '../../http.ts'
import { automations } from '../listed/automations.ts'
import { bots } from '../listed/bots.ts'
import { hashOf, type List, type Listed } from '../listed/listed.ts'
import { logins } from '../listed/logins.ts'
import { settings } from '../listed/settings.ts'
import { sharedSkills } from '../listed/shared-skills.ts'
import { skills } from '../listed/skills.ts'
import type { Place } from '../place.ts'

/** Every kind that a send compares, in the order in which a place lists them. */
const LISTS: readonly List[] = [sharedSkills, bots, skills, settings, logins, automations]

/** What is here for a send, told by hashes alone: all of it, or one item with what belongs to it. */
export const rows: Rows<Place> = (place) => [
  row({
    at: 'GET /api/cloud-send',
    who: ['owner'],
    answer({ query }) {
      const all = LISTS.flatMap((list) => list(place, { move: query.get('move') === '1' }))
      const [item, bot] = [query.get('item'), query.get('bot')]
      const isAsked = ({ key, bot: owner }: Listed) =>
        (!item || key === item || (owner !== undefined && itemKey.bot(owner) === item)) &&
        (!bot || key === itemKey.bot(bot) || owner === bot)
      return {
        v: 1,
        appVersion: place.version,
        items: all.filter(isAsked).map(({ parts, ...about }) => ({ ...about, parts: hashed(parts()) })),
        chats: 1,
        vault: 1,
      }
    },
  }),
]

const hashed = (parts: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(parts).map(([part, value]) => [part, hashOf(value)]))
