import * as v from 'valibot'
import { DESCRIPTOR } from '../../desktop/ground/server-identity.ts'
import { changesWithNetwork } from '../../desktop/places/servers/server-address.ts'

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
export function createSignedRequests(fetch: typeof globalThis.fetch) {
  async function whoIsAt(origin: string, signal: RequestInit['signal'] = null) {
    const answer = await fetch(origin + DESCRIPTOR, { redirect: 'error', signal })
    return v.parse(description, await answer.json()).environmentId
  }

  return async ({ origin, token, isIt }: Signed, path: string, { headers, ...asking }: Asking = {}) => {
    if (changesWithNetwork(origin) && !isIt(await whoIsAt(origin, asking.signal)))
      throw new Error('another place answers at that address')
    // A place could name any program that this computer reaches, and have it asked.
    const signed = { ...headers, authorization: `Bearer ${token}` }
    return fetch(origin + path, { redirect: 'error', ...asking, headers: signed })
  }
}
