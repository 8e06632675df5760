import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { type EnvironmentsState, normalizeOrigin } from '../../ground/saved-places/environments.ts'
import { type MakeId, serverAt, withActive } from '../environments/edits.ts'
import { withOwnCloud, withTeam } from '../environments/listed-places.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** A team's Cloud, or another Cloud of the person's own, as its page is about to load. */
export interface CloudPlace {
  readonly kind: 'team' | 'own'
  readonly id: string
  readonly name: string
  readonly origin: string
  readonly role?: string
}

/** Makes a Cloud the place on screen just before its page loads, and lists it where it isn't yet. */
export function createCloudPlaces({
  places,
  withCloudHome,
  checkoutDone,
  makeId,
}: {
  places: SavedPlaces
  /** Lists My Cloud, with the look that was chosen while it was set up. */
  withCloudHome: (state: EnvironmentsState, origin: string) => EnvironmentsState
  /** My Cloud opens, so its purchase is complete. */
  checkoutDone: () => unknown
  makeId: MakeId
}) {
  return {
    activateCloud(origin: string) {
      activate(withCloudHome(places.current(), origin), origin, 'My Cloud')
      checkoutDone()
    },
    activatePlace({ kind, id, name, origin, role = kind === 'own' ? 'owner' : 'member' }: CloudPlace) {
      const list = kind === 'own' ? withOwnCloud : withTeam
      activate(list(places.current(), { id, name, origin, role }, makeId), origin, name)
    },
  }

  function activate(next: EnvironmentsState, origin: string, name: string) {
    const entry = serverAt(next, normalizeOrigin(origin))
    if (!entry) throw new Error(`${name} could not be added to Servers.`)
    places.persistEnvironments(withActive(next, entry.id))
  }
}

const session = v.object({ kind: v.literal('session'), expiresAt: lenient(v.pipe(v.number(), v.safeInteger())) })
/** The window's own sign-in at a Cloud. */
export type CloudSession = v.InferOutput<typeof session>

/** The window's session at a Cloud; nothing where it is signed out. Asks with the window's cookies. */
export const createCloudSessions =
  (fetch: Fetch) =>
  async (origin: string, wholeMs = 5_000): Promise<CloudSession | undefined> => {
    const answer = await ask(`${origin}/api/auth/session`, { fetch, credentials: 'include', wholeMs })
    return answer.outcome === 'answer' && answer.ok ? cleaner(session)(answer.json) : undefined
  }
