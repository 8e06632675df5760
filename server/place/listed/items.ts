import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { Place } from '../place.ts'
import { automations } from './automations.ts'
import { bots } from './bots.ts'
import { hashOf, type List, type Listed } from './listed.ts'
import { logins } from './logins.ts'
import { settings } from './settings.ts'
import { sharedSkills } from './shared-skills.ts'
import { skills } from './skills.ts'

/** Every kind that a send compares, in the order in which a place lists them. */
const LISTS: readonly List[] = [sharedSkills, bots, skills, settings, logins, automations]

/** All that is here for a send, told by hashes alone, or what belongs to one bot. */
export function listItems(place: Place, { move, bot }: { move: boolean; bot?: string | null }) {
  const all = LISTS.flatMap((list) => list(place, { move }))
  const isAsked = ({ key, bot: owner }: Listed) => !bot || key === itemKey.bot(bot) || owner === bot
  return all.filter(isAsked).map(({ parts, ...about }) => ({ ...about, parts: hashed(parts()) }))
}

const hashed = (parts: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(parts).map(([part, value]) => [part, hashOf(value)]))
