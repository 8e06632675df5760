import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { anyList } from '../../ground/forms.ts'
import type { Fetch } from '../../ground/requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { askSignedIn, type Trouble, troubleWith, whoseServer } from './ask-signed-in.ts'
import { BOTS_ROUTE, botsOfPlace } from './bot-rows.ts'
import { type OwnServer, type ServerKey, type ServerState, serverKey } from './listed-bots.ts'
import { type Tunnels, wayTo } from './way-to-server.ts'
import { whoAnswers } from './who-answers.ts'

/** Many years of bots. A server that sends more is out to fill the app's memory. */
const BOTS_MAX_BYTES = 16 * 2 ** 20
const listing = v.object({ bots: anyList })

/** Its name is the saved entry's. */
export interface HeldServer extends Omit<OwnServer, 'name' | 'home'> {
  /** When it first failed to answer, of the times since it last did. */
  readonly failingSince?: number | undefined
}

export interface LookNeeds {
  readonly fetch: Fetch
  /** With the window's sign-ins. */
  readonly cookieFetch: Fetch
  readonly tunnel: Tunnels
  readonly placeOff: (key: ServerKey) => boolean
  readonly clock: Clock
  readonly date: () => number
}

/** What a server shows while something stands in the way; it keeps the rows that it gave last. */
const STATES: Readonly<Record<Trouble | 'connecting', ServerState>> = {
  failing: 'reconnecting',
  // Never offline, however long it takes.
  connecting: 'reconnecting',
  'signed-out': 'signed-out',
  outdated: 'outdated',
}
/** A server that is older than this list refuses the question in one of these ways. */
const BOTS_REFUSED: Readonly<Record<number, Trouble>> = {
  401: 'signed-out',
  403: 'signed-out',
  400: 'outdated',
  404: 'outdated',
  405: 'outdated',
}

/**
 * Asks a saved server who it is, whose it is and which bots it has; each answer decides whether the next question is
 * asked. 'drop' when it isn't the person's, or not the server that it was; nothing while it has never proved to be theirs.
 */
export async function lookAtServer(
  entry: RemoteEntry,
  {
    pin,
    held,
    self,
  }: {
    /** Who proved to be the person's here first. */
    readonly pin: string | undefined
    readonly held: HeldServer | undefined
    /** This computer's own server. */
    readonly self: string
  },
  { fetch, cookieFetch, tunnel, placeOff, clock, date }: LookNeeds,
): Promise<HeldServer | 'drop' | undefined> {
  const { origin } = entry
  if (pin && placeOff(serverKey(pin))) return turnedOff(pin, held)
  const kept = (why: keyof typeof STATES) => held && troubled(held, why)
  const way = wayTo(entry, tunnel)
  if (way !== 'up') return kept(way === 'down' ? 'failing' : way)

  const server = await whoAnswers(origin, { fetch, clock })
  if (!server) return kept('failing')
  const { environmentId, kind } = server
  const key = serverKey(environmentId)
  if (key === serverKey(self) || (pin && environmentId !== pin)) return 'drop'

  const whose = await whoseServer({ origin, environmentId }, { fetch: cookieFetch, clock })
  if (whose === 'not-own') return 'drop'
  if (whose !== 'own') return kept(whose)
  if (placeOff(key)) return turnedOff(environmentId, { ...held, kind })

  const known = held ?? { lastSeenAt: null, bots: [], sections: [], newBot: false }
  const proven: HeldServer = { ...known, environmentId, kind, key, state: 'ready' }
  const answer = await askSignedIn(origin, BOTS_ROUTE, { fetch: cookieFetch, clock, maxBytes: BOTS_MAX_BYTES })
  const trouble = troubleWith(answer, BOTS_REFUSED)
  if (trouble) return troubled(proven, trouble)
  if (answer.outcome !== 'answer' || !v.is(listing, answer.json)) return troubled(proven, 'outdated')
  return { ...proven, ...botsOfPlace(answer.json, key), lastSeenAt: date(), failingSince: undefined }

  function troubled(server: HeldServer, why: keyof typeof STATES): HeldServer {
    const failingSince = why === 'failing' ? (server.failingSince ?? clock.now()) : undefined
    return { ...server, state: STATES[why], failingSince }
  }
}

/** A place that the person turned off is named and never asked. */
export const turnedOff = (
  environmentId: string,
  { kind = 'own-server', lastSeenAt = null }: Partial<Pick<HeldServer, 'kind' | 'lastSeenAt'>> = {},
): HeldServer => ({
  ...{ key: serverKey(environmentId), environmentId, kind, lastSeenAt },
  ...{ state: 'offline', bots: [], sections: [], newBot: false, off: true },
})
