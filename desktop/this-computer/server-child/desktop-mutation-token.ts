import { randomBytes } from 'node:crypto'
import type { Child } from '../../../platform/children.ts'

/** A capability for one launch. Only memory, private ports and the owner header ever carry it. */
export const drawMutationToken = () => randomBytes(32).toString('base64url')

export function postDesktopMutationToken(
  child: Child,
  token: string,
  companionToken: string,
  log: (line: string) => void,
) {
  try {
    child.post({ type: 'marlzelk:desktop-mutation-token', token, companionToken })
  } catch (error) {
    log(`desktop mutation capability sync failed: ${(error as Error).message}`)
  }
}
