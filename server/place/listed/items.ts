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

/** As much of a name as anybody reads. */
const LABEL = 200

interface Asked {
  readonly move: boolean
  readonly bots?: ReadonlySet<string> | undefined
  /** One item alone, by its key, with what belongs to it. */
  readonly item?: string | null
}

/** All that is here for a send, told by hashes alone, or what belongs to some bots. A bot that left isn't here. */
export function listItems(place: Place, { move, bots, item: key }: Asked) {
  const { travellers } = place
  const botOf = ({ kind, id, bot }: Pick<Listed, 'kind' | 'id' | 'bot'>) => (kind === 'bot' ? id : bot)
  const isAsked = (item: Listed) => {
    const bot = botOf(item)
    // Before anything is read: a move asks for each routine by itself, and all of them have years of runs.
    if (key && key !== item.key && !(item.bot && key === itemKey.bot(item.bot))) return false
    return travellers.movedTo(bot)?.state !== 'moved' && (!bots || (bot !== undefined && bots.has(bot)))
  }
  return LISTS.flatMap((list) => list(place, { move }))
    .filter(isAsked)
    .map(({ parts, label, ...item }) => ({
      ...item,
      // Another place can have called it anything, and whoever reads the list would have no other thing either.
      label: label.slice(0, LABEL),
      parts: hashed(parts()),
      ...(travellers.movedTo(botOf(item))?.line && { returning: true }),
    }))
}

const hashed = (parts: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(parts).map(([part, value]) => [part, hashOf(value)]))
