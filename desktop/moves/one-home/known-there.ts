import * as v from 'valibot'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { Move } from './move.ts'
import { askThere } from './ways-home/rest.ts'

const lease = cleaner(v.object({ movers: fittingItems(v.object({ environmentId: v.string() })) }))

/** The computers whose bots moved to a Cloud, by what it says of its lease. Nothing where it names none. */
export const moversIn = ({ ok, body }: { readonly ok: boolean; readonly body: unknown }) =>
  ok && Array.isArray(Object(body).movers) ? lease(body)?.movers.map(({ environmentId }) => environmentId) : undefined

/** The bots' folder was lost or replaced since they moved: what is in it now was never there. */
export async function isNewFolder({ needs, journal }: Pick<Move, 'needs' | 'journal'>): Promise<boolean> {
  const me = await needs.me()
  const { knownAs = me?.environmentId } = journal.read() ?? {}
  return me !== null && knownAs !== me.environmentId
}

/** Whether My Cloud names this computer among them, which is noted; nothing while nobody can tell. */
export async function isKnownThere(move: Move, movers?: readonly string[]): Promise<boolean | undefined> {
  const { needs, journal } = move
  const me = await needs.me()
  if (!me || (await isNewFolder(move))) return undefined
  const { knownAs } = journal.read() ?? {}
  const isKnown = (movers ?? moversIn(await askThere(move, 'GET', '/api/home-lease')))?.includes(me.environmentId)
  if (isKnown && knownAs === undefined) journal.change({ knownAs: me.environmentId })
  return isKnown
}

/** It did name this computer: it was put back to a day before the move was done, and nobody there took away what it lacks. */
export const hasForgotten = async (move: Move, movers?: readonly string[]) =>
  (await isKnownThere(move, movers)) === false && move.journal.read()?.knownAs !== undefined
