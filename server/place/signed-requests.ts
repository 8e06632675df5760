import * as v from 'valibot'
import { DESCRIPTOR } from '../../desktop/ground/server-identity.ts'
import { changesWithNetwork } from '../../desktop/places/servers/server-address.ts'

type Fetch = typeof globalThis.fetch

const description = v.object({ environmentId: v.string() })

/** Another place, and the sign-in there. */
interface Signed {
  readonly origin: string
  readonly token: string
  /** Whether that is its identity. */
  isIt(environmentId: string): boolean
}
interface Asking extends Omit<RequestInit, 'headers'> {
  readonly headers?: Readonly<Record<string, string>>
}
export type AskSigned = ReturnType<typeof createSignedRequests>

/**
 * Asks other places with a sign-in. Where the next network can have another computer at the address, whoever answers says
 * first who it is, as to a stranger: no sign-in goes to anybody else.
 */
export function createSignedRequests(fetch: Fetch) {
  /** What asks a place that may be on this computer, for as long as its sign-in stays the same. */
  const near = new Map<string, { readonly token: string; readonly ask: Promise<Fetch> }>()

  function fetchFor({ origin, token }: Signed): Fetch | Promise<Fetch> {
    if (fetch !== globalThis.fetch || !origin.startsWith('http:')) return fetch
    const known = near.get(origin)
    if (known?.token === token) return known.ask
    const ask = openNearFetch()
    near.set(origin, { token, ask })
    return ask
  }

  async function whoIsAt(origin: string, signal: RequestInit['signal'] = null) {
    const answer = await fetch(origin + DESCRIPTOR, { redirect: 'error', signal })
    return v.parse(description, await answer.json()).environmentId
  }

  return async ({ origin, token, isIt }: Signed, path: string, { headers, ...asking }: Asking = {}) => {
    if (changesWithNetwork(origin) && !isIt(await whoIsAt(origin, asking.signal)))
      throw new Error('another place answers at that address')
    // A place could name any program that this computer reaches, and have it asked.
    const signed = { ...headers, authorization: `Bearer ${token}` }
    const ask = await fetchFor({ origin, token, isIt })
    return ask(origin + path, { redirect: 'error', ...asking, headers: signed })
  }
}

/**
 * While a place on this computer is away, any other user's program can take its port. Whoever is asked first is who the
 * sign-in was made with: nobody else there gets it. It loads when it is first needed.
 */
async function openNearFetch(): Promise<Fetch> {
  const [{ createNetworkFetch }, { createOwnPorts }] = await Promise.all([
    import('../../platform/linux/profiles/network-fetch.ts'),
    import('../../platform/linux/profiles/own-ports.ts'),
  ])
  const log = console.error
  const { hostFor, signedIn, isTaken } = createOwnPorts({ log })
  const isAnother: typeof isTaken = (connection) => {
    signedIn(connection)
    return isTaken(connection)
  }
  return createNetworkFetch({ way: Promise.resolve(() => undefined), ownPorts: { hostFor, isTaken: isAnother }, log })
}
