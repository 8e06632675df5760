import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import { askSignedInBehind } from '../../places/places-together/ask-signed-in.ts'
import type { ServerBehind } from '../../places/places-together/listed-bots.ts'
import { isAble, whoAnswers } from '../../places/places-together/who-answers.ts'
import { shortName, type ThisComputer, type ThisServer } from './this-server.ts'

export const PAIR_ROUTE = '/api/bot-link/pair'
const PAIR_MS = 30_000
/** The oldest way of linking that this app knows. */
const LINK_LEVEL = 3

export const REFUSED_MS = 6 * 60 * 60_000
export const OUTDATED_MS = 24 * 60 * 60_000
export const UNREACHED_MS = 5 * 60_000

/** Why a server isn't linked, in words that Settings knows, with how long it is left alone then. */
export const REFUSALS = {
  'no-server': UNREACHED_MS,
  unreached: UNREACHED_MS,
  'other-server': REFUSED_MS,
  outdated: OUTDATED_MS,
  // Tried again as soon as the tunnel is up.
  'tunnel-down': 0,
  refused: REFUSED_MS,
} as const
type Refusal = keyof typeof REFUSALS

const readPaired = cleaner(
  v.object({
    token: v.string(),
    place: v.object({ id: v.unknown(), name: v.fallback(v.optional(v.string()), undefined) }),
  }),
)

/** Pairs this computer with servers of the person's own, on the strength of the window's sign-ins there. */
export function createServerPairing({
  fetch,
  cookieFetch,
  clock,
  log,
}: {
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  clock: Clock
  log: Log
}) {
  /** Only where the right server answers, and never through a tunnel that is down. */
  async function forget({ origin }: Pick<ServerBehind, 'origin'>, { id }: ThisComputer) {
    const route = `${PAIR_ROUTE}?computer=${encodeURIComponent(id)}`
    await askSignedInBehind(origin, route, { fetch: cookieFetch, clock, method: 'DELETE' })
  }

  return {
    /** Links a server with this computer's. Nothing with a sign-in goes to it before it has said who it is. */
    async pair(
      { origin, environmentId, name, reachable }: Omit<ServerBehind, 'id' | 'state'>,
      {
        here,
        viaTunnel,
        isKnownOtherwise,
        isWanted,
      }: {
        readonly here: ThisServer
        readonly viaTunnel: boolean
        /** Whoever lends this computer knows another server at that address. */
        readonly isKnownOtherwise: boolean
        /** Asked last: the person can turn the switch while the server takes its time. */
        readonly isWanted: () => boolean
      },
    ): Promise<'linked' | 'unwanted' | Refusal> {
      const computer = await here.identity()
      if (!computer) return 'no-server'
      const server = await whoAnswers(origin, { fetch, clock })
      if (!server) return 'unreached'
      if (server.environmentId !== environmentId || isKnownOtherwise) return 'other-server'
      if (!isAble(server, 'botLink', LINK_LEVEL)) return 'outdated'
      if (!reachable()) return 'tunnel-down'

      const json = { computer, name: shortName(name || 'Server'), kind: 'computer' }
      const sending = { fetch: cookieFetch, clock, method: 'POST', json, wholeMs: PAIR_MS }
      const answer = await askSignedInBehind(origin, PAIR_ROUTE, sending)
      if (answer.outcome === 'nothing') return 'unreached'
      const paired = answer.outcome === 'answer' && answer.ok ? readPaired(answer.json) : undefined
      if (!paired) return answer.status === 404 ? 'outdated' : 'refused'
      // Its next pairing takes the place of this one.
      if (!reachable()) return 'tunnel-down'

      const { token, place } = paired
      const problem = place.id !== environmentId ? 'other-server' : isWanted() ? undefined : 'unwanted'
      if (problem) {
        await forget({ origin }, computer)
        return problem
      }
      try {
        await here.change({
          ...{ on: true, kind: 'server', origin, token, name: computer.name, environmentId },
          peer: { id: environmentId, name: shortName(place.name ?? name) },
          ...(viaTunnel && { via: 'tunnel' }),
        })
        return 'linked'
      } catch (error) {
        // Nobody holds the sign-in that was just made.
        await forget({ origin }, computer)
        if (here.isOver()) return 'unwanted'
        log(`bot link: this computer's server did not take the link to a server of your own (${reasonOf(error)})`)
        return 'no-server'
      }
    },
    /** Tells a server that the link is over, if it is still the one that was linked. */
    async end(
      { origin, environmentId, reachable }: Pick<ServerBehind, 'origin' | 'environmentId' | 'reachable'>,
      here: ThisServer,
    ) {
      const computer = await here.identity()
      if (!computer || !reachable()) return
      const server = await whoAnswers(origin, { fetch, clock })
      if (server?.environmentId === environmentId && reachable()) await forget({ origin }, computer)
    },
  }
}
