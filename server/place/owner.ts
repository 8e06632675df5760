import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import * as v from 'valibot'

const tokenMessage = v.object({
  type: v.literal('marlzelk:desktop-mutation-token'),
  token: v.string(),
  companionToken: v.optional(v.string(), ''),
})

/**
 * Knows this desktop's owner by the token that came over the private port, and by nothing else. A server that somebody
 * started by hand has no such port: it belongs to whoever sits at this computer.
 */
export function createOwner({ byHand }: { byHand: boolean }) {
  let tokens = { token: '', companionToken: '' }

  return {
    learn(message: unknown) {
      const read = v.safeParse(tokenMessage, message)
      if (read.success) tokens = read.output
    },
    asks: (headers: IncomingHttpHeaders): boolean =>
      byHand || isSame(tokens.token, headers['x-marlzelk-desktop-owner']),
    /** The companion asks for one of the owner's phones, which it knows. */
    asksByPhone: (headers: IncomingHttpHeaders): boolean =>
      isSame(tokens.companionToken, headers['x-marlzelk-companion']),
  }
}

function isSame(token: string, header: string | string[] = ''): boolean {
  const [known, given] = [Buffer.from(token), Buffer.from(String(header))]
  return token !== '' && given.length === known.length && timingSafeEqual(given, known)
}
export type Owner = ReturnType<typeof createOwner>
