import * as v from 'valibot'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { CloudSendError } from './outcome.ts'

export const OUTDATED_FOR_MOVE = "My Cloud is updating. Your bots move there by themselves when it's done."

const descriptor = cleaner(
  v.object({
    environmentId: lenient(v.string()),
    capabilities: v.fallback(v.object({ move: v.pipe(v.unknown(), v.transform(Number)) }), { move: 0 }),
  }),
)

/**
 * Makes sure that a Cloud takes all that a move carries; an older one would drop some of it. Answers which Cloud it is.
 */
export async function askWhetherItTakesMoves(session: OwnerSession): Promise<string | undefined> {
  const said = descriptor(await askWhoAnswers(session))
  if (!said || !(said.capabilities.move >= 1)) throw new CloudSendError('outdated', OUTDATED_FOR_MOVE)
  return said.environmentId
}

/** Asks a Cloud who it is, which it answers at once or not at all. One that starts again doesn't answer yet. */
export async function askWhoAnswers(session: Pick<OwnerSession, 'call'>): Promise<unknown> {
  const { status, body } = await session.call('GET', DESCRIPTOR, undefined, { timeoutMs: LOOK_MS })
  if (status >= 500) throw new CloudSendError('unreachable', 'My Cloud did not answer. Try again.', { status })
  return body
}
const LOOK_MS = 10_000
