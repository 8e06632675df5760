import * as v from 'valibot'
import { cleaner, fittingItems, lenient } from '../../ground/forms.ts'
import { sentence } from '../cloud-send/outcome.ts'
import type { ThisComputer } from '../one-home/needs.ts'

/** As one line; empty when there is none. */
const name = v.optional(
  v.pipe(
    v.unknown(),
    v.transform((given) => sentence(given) ?? ''),
  ),
  '',
)
const form = cleaner(
  v.object({
    /** The computer that runs My Cloud's bots while its app is open. */
    home: lenient(v.object({ holder: v.string(), computer: name })),
    /** Lent to My Cloud, each with the servers that it has. */
    computers: fittingItems(v.object({ name, environments: fittingItems(v.string()) })),
    /** Whose bots moved there. */
    movers: fittingItems(v.object({ environmentId: v.string(), computer: name })),
    movedFrom: lenient(v.string()),
  }),
)

/**
 * The name of a computer of the person's, other than this one, that My Cloud knows of; null when there is none. It is
 * empty for one without a name.
 */
export function anotherComputer(lease: unknown, { holder, environmentId, names }: ThisComputer): string | null {
  const known = form(lease)
  if (!known) return null
  const { home, computers, movers, movedFrom } = known
  if (home && home.holder !== holder) return home.computer

  const identified = computers.filter(({ environments }) => environments.length > 0)
  if (movers.length > 0 || identified.length > 0) {
    const mover = movers.find((one) => one.environmentId !== environmentId)
    const lent = identified.find(({ environments }) => !environments.includes(environmentId))
    return mover?.computer ?? lent?.name ?? null
  }
  // Where nothing but names is known, a new name makes a stranger.
  const stranger = computers.find((one) => !names.includes(one.name))
  if (stranger) return stranger.name
  return movedFrom === undefined || names.includes(movedFrom) ? null : (sentence(movedFrom) ?? '')
}
