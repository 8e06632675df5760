import { changesWithNetwork } from '../../desktop/places/servers/server-address.ts'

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
export function createSignedRequests(fetch: Fetch) {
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
    return fetch(origin + path, { redirect: 'error', ...asking, headers: signed })
  }
}
