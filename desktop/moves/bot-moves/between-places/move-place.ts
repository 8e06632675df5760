import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { unanswered } from '../../../cloud/sessions/unanswered.ts'
import { type Sending, send } from '../../../ground/requests.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import type { PlaceKey, ServerBehind } from '../../../places/places-together/listed-bots.ts'
import { type OwnServerNeeds, openServerSession, sessionOver } from '../../../places/servers/own-server.ts'
import type { ServerRequest } from '../../../this-computer/workspaces/own-copy-guard.ts'
import type { Gate } from './gate.ts'

/** A place as another one names it, in a hold and in the line that leads there. */
export interface OtherEnd {
  readonly id: string
  readonly name: string
}

/** One end of a move. */
export interface MovePlace extends OtherEnd {
  readonly key: PlaceKey
  readonly environmentId: string
  /** By which the app has saved it. */
  readonly savedAs?: string
  /** Where a server answers. */
  readonly origin?: string
  /** Signs in as the person. Everything asked in it passes the gate, if there is one. */
  open(gate?: Gate): Promise<OwnerSession>
}

type Ask = (route: string, init: Omit<Sending, 'fetch'>) => Promise<Response>
const gated = (ask: Ask, gate: Gate | undefined): Ask => (gate ? gate.through(ask) : ask)

export const computerPlace = (about: OtherEnd & { environmentId: string }, request: ServerRequest): MovePlace => ({
  ...about,
  key: 'computer',
  open: async (gate) => sessionOver('computer:', gated(request, gate)),
})

/** A server of the person's own, which proves itself again at each opening. */
export const serverPlace = (
  key: PlaceKey,
  { id: savedAs, origin, name, environmentId, reachable }: Omit<ServerBehind, 'state'>,
  { fetch, cookieFetch, ...needs }: OwnServerNeeds & { readonly t: NativeText },
): MovePlace => ({
  key,
  id: `place-${key}`,
  name,
  environmentId,
  savedAs,
  origin,
  async open(gate) {
    const through = (ask: typeof fetch): typeof fetch => {
      const answered: typeof fetch = (url, init) =>
        // While its tunnel is down, any program of this computer could answer in its place.
        reachable() ? ask(url, init).catch(silent) : Promise.reject(unreachable('The way there is closed.'))
      return gate ? gate.through(answered) : answered
    }
    const asking = { ...needs, fetch: through(fetch), cookieFetch: through(cookieFetch) }
    return openServerSession({ origin, name, environmentId }, asking)
  },
})

/** My Cloud, which bots only come from. */
export const cloudPlace = (
  { name, environmentId }: { readonly name: string; readonly environmentId: string },
  open: () => Promise<OwnerSession>,
): MovePlace => ({
  key: 'cloud',
  id: 'my-cloud',
  name,
  environmentId,
  async open(gate) {
    const session = await open()
    const ask: Ask = (route, init) =>
      send(route, {
        ...init,
        fetch: (to, given) =>
          session.fetch(to, { ...given, ...(init.wholeMs && { timeoutMs: init.wholeMs }) }).catch(silent),
      })
    return sessionOver(session.origin, gated(ask, gate))
  },
})

/** A far place that says nothing, told apart from a refusal and from this computer's own silence. */
export const unreachable = (message: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code: 'unreachable' })
const silent = (cause: unknown): never => {
  throw unanswered(cause) ? unreachable('No answer.', cause) : cause
}
