import type { Profile } from '../../../platform/profiles.ts'
import { type EnvironmentsState, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { allDone } from '../../ground/steps.ts'
import { withNewEntry } from '../../places/environments/edits.ts'
import { isHandSaved } from '../../places/environments/hand-saved.ts'
import { withActiveKept, withoutServers } from '../../places/environments/listed-places.ts'

/** The saved places that come and go with the account in use. `mine` is My Cloud, which may have been saved by hand. */
export const accountPlaces = ({ environments }: EnvironmentsState, mine: string | undefined): RemoteEntry[] =>
  environments.filter(isRemote).filter((place) => !isHandSaved(place) || place.origin === mine)

/** What was saved meanwhile stays. This computer takes the place of one that was on screen. */
export function withoutPlaces(saved: EnvironmentsState, places: readonly RemoteEntry[]): EnvironmentsState {
  const gone = new Set(places.map(({ id }) => id))
  return withActiveKept(
    withoutServers(saved, ({ id }) => gone.has(id)),
    undefined,
  )
}

/** Each with the id that it had. One that is listed again meanwhile, by its address or its id, stays as it is now. */
export const withPlacesBack = (saved: EnvironmentsState, places: readonly RemoteEntry[]): EnvironmentsState =>
  places.reduce((next, place) => {
    const isThere = next.environments.some(
      (one) => one.id === place.id || (isRemote(one) && one.origin === place.origin),
    )
    return isThere ? next : withNewEntry(next, place)
  }, saved)

/**
 * Signs the window out at places that leave. A team's Cloud may be another account's too, which must find nothing of
 * this one's there; the person's own Clouds keep what their pages stored. All of it is tried before this fails.
 */
export async function clearSessions(
  session: Pick<Profile, 'clear' | 'clearCache' | 'cookies'>,
  places: readonly RemoteEntry[],
) {
  const clear = async ({ origin, team }: RemoteEntry) => {
    await session.clear(team ? { origin } : { origin, kinds: ['cookies'] })
    // A cookie for a whole domain belongs to no one address, and is sent to each all the same.
    const host = `.${new URL(origin).hostname}`
    const sent = (await session.cookies.list()).filter(({ domain }) => host.endsWith(`.${domain.replace(/^\./, '')}`))
    await Promise.all(sent.map(({ name, path }) => session.cookies.remove(origin + path, name)))
  }
  // Answers that a team's Cloud let the engine keep would be given to the next account, too.
  await allDone([...places.map(clear), places.some(({ team }) => team) && session.clearCache()])
}
