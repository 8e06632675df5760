import type { IncomingHttpHeaders } from 'node:http'

/**
 * `guest` is one bot on its way into a team's Cloud; `device` a computer that is signed in to the hosted service or with an
 * organization, and `installation` one that only uses connected apps there. At the control plane, an `account` is a person
 * who signed in, an `installation` a computer of theirs, and a `connector` the program that serves its address.
 */
export type Role = 'owner' | 'member' | 'guest' | 'device' | 'account' | 'installation' | 'connector'
export interface Caller {
  readonly role: Role | 'nobody'
  /** The session or device that signed the request. */
  readonly id?: string
}
export const NOBODY: Caller = { role: 'nobody' }

/** A request, wherever it comes from: a socket, or a test's own network. */
export interface Incoming {
  readonly method: string
  readonly url: string
  readonly headers: IncomingHttpHeaders
  /** The network address of who sent it, if it came by a socket. */
  readonly from?: string | undefined
  readonly body: AsyncIterable<Uint8Array>
  readonly gone: AbortSignal
}
