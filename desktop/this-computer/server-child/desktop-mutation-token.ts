import { randomBytes } from 'node:crypto'
import type { Child } from '../../../platform/children.ts'

/** A capability that only memory, private ports and the owner header ever carry. */
export const drawMutationToken = () => randomBytes(32).toString('base64url')

const ownerTokens = new WeakMap<Child, string>()

/** Shows this server that its owner asks. Each server has its own, so that one that leaked opens no other. */
export function ownerToken(server: Child): string {
  const token = ownerTokens.get(server) ?? drawMutationToken()
  ownerTokens.set(server, token)
  return token
}

export function postDesktopMutationToken(child: Child, companionToken: string, log: (line: string) => void) {
  try {
    child.post({ type: 'marlzelk:desktop-mutation-token', token: ownerToken(child), companionToken })
  } catch (error) {
    log(`desktop mutation capability sync failed: ${(error as Error).message}`)
  }
}
