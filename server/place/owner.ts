import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import * as v from 'valibot'

const tokenMessage = v.object({ type: v.literal('marlzelk:desktop-mutation-token'), token: v.string() })

/**
 * Knows this desktop's owner by the token that came over the private port, and by nothing else. A server that somebody
 * started by hand has no such port: it belongs to whoever sits at this computer.
 */
export function createOwner({ byHand }: { byHand: boolean }) {
  let token: Buffer | undefined

  return {
    learn(message: unknown) {
      if (v.is(tokenMessage, message)) token = Buffer.from(message.token)
    },
    asks(headers: IncomingHttpHeaders): boolean {
      if (byHand) return true
      const given = Buffer.from(String(headers['x-marlzelk-desktop-owner'] ?? ''))
      return token !== undefined && given.length === token.length && timingSafeEqual(given, token)
    },
  }
}
export type Owner = ReturnType<typeof createOwner>
