import * as v from 'valibot'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { Move } from './move.ts'
import { askThere } from './ways-home/rest.ts'

const lease = cleaner(v.object({ movers: fittingItems(v.object({ environmentId: v.string() })) }))

/** The computers whose bots moved to a Cloud, by what it says of its lease. Nothing where it names none. */
export const moversIn = ({ ok, body }: { readonly ok: boolean; readonly body: unknown }) =>
  ok && Array.isArray(Object(body).movers) ? lease(body)?.movers.map(({ environmentId }) => environmentId) : undefined

/** Whether My Cloud names this computer among them; nothing while nobody can tell. */
export async function isKnownThere(move: Move, movers?: readonly string[]): Promise<boolean | undefined> {
  const { needs, journal } = move
  const me = await needs.me()
  const named = me && (movers ?? moversIn(await askThere(move, 'GET', '/api/home-lease')))
  const isKnown = named ? named.includes(me.environmentId) : undefined
  if (isKnown && !journal.read()?.known) journal.change({ known: true })
  return isKnown
}

/** It did name this computer: it was put back to a day before the move was done, and nobody there took away what it lacks. */
export const hasForgotten = ({ journal }: Pick<Move, 'journal'>, isKnown: boolean | undefined) =>
  isKnown === false && journal.read()?.known === true
