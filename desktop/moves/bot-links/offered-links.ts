import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Fetch } from '../../ground/requests.ts'
import { askHere } from '../../places/places-together/ask-here.ts'

const EVERY_MS = 60_000
const yes = v.pipe(
  v.unknown(),
  v.transform((value) => value === true),
)
const features = v.object({ placesWorkTogether: v.optional(yes, false), allPlaces: v.optional(yes, false) })
const config = cleaner(
  v.object({ features: v.fallback(v.optional(features, {}), { placesWorkTogether: false, allPlaces: false }) }),
)

/** What this computer's server offers of the person's places. Nothing is known before it has said so. */
export interface OfferedLinks {
  /** That their bots send each other work. */
  readonly together?: boolean
  /** The one list, which proves that a server is the person's own. */
  readonly list?: boolean
}

export function createOfferedLinks({ local, clock }: { local: Fetch; clock: Clock }) {
  let offered: OfferedLinks = {}
  let askedAt = Number.NEGATIVE_INFINITY

  return {
    now: () => offered,
    /** Asks once a minute at most. A server that doesn't answer takes nothing back. */
    async read(): Promise<OfferedLinks> {
      if (clock.now() - askedAt < EVERY_MS) return offered
      askedAt = clock.now()
      const said = config(await askHere('/api/config', { local, clock }))
      if (said) offered = { together: said.features.placesWorkTogether, list: said.features.allPlaces }
      return offered
    },
  }
}
