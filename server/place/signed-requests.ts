import { changesWithNetwork } from '../../desktop/places/servers/server-address.ts'
import type { OwnPorts } from '../../platform/linux/profiles/own-ports.ts'

type Fetch = typeof globalThis.fetch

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
export function createSignedRequests(
  fetch: Fetch,
  /** The data folder of the app that started this server, if one did. */
  appData?: string,
) {
  /** What asks a place that may be on this computer. */
  let near: Promise<Fetch> | undefined

  function fetchFor(origin: string): Fetch | Promise<Fetch> {
    if (appData === undefined || !origin.startsWith('http:')) return fetch
    near ??= openNearFetch(appData)
    return near
  }

  async function isThere({ origin, isIt }: Signed): Promise<boolean> {
    // Few people have such a place, and the server starts sooner without it.
    const { whoAnswers } = await import('../../desktop/places/places-together/who-answers.ts')
    const there = await whoAnswers(origin, { fetch })
    return there !== undefined && isIt(there.environmentId)
  }

  return async (place: Signed, path: string, { headers, ...asking }: Asking = {}) => {
    const { origin, token } = place
    if (changesWithNetwork(origin) && !(await isThere(place))) throw new Error('another place answers at that address')
    // A place could name any program that this computer reaches, and have it asked.
    const signed = { ...headers, authorization: `Bearer ${token}` }
    const ask = await fetchFor(origin)
    return ask(origin + path, { redirect: 'error', ...asking, headers: signed })
  }
}

/**
 * While a place on this computer is away, anybody's program can take its port. The app knows whose it is, and notes it anew
 * when the person connects to another one there. It loads when it is first needed.
 */
async function openNearFetch(appData: string): Promise<Fetch> {
  const [{ createNetworkFetch }, { createOwnPorts, ownPortsFile }] = await Promise.all([
    import('../../platform/linux/profiles/network-fetch.ts'),
    import('../../platform/linux/profiles/own-ports.ts'),
  ])
  const log = console.error
  const noted = () => createOwnPorts({ file: ownPortsFile(appData), log })
  const ownPorts: Pick<OwnPorts, 'hostFor' | 'isTaken'> = {
    hostFor: (host, port) => noted().hostFor(host, port),
    isTaken: (connection) => noted().isTaken(connection),
  }
  return createNetworkFetch({ way: Promise.resolve(() => undefined), ownPorts, log })
}
