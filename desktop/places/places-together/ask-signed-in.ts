import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Answer, ask, type Sending } from '../../ground/requests.ts'
import { LOOK_MS } from './who-answers.ts'

/** Why a server of the person's own doesn't say what it was asked. */
export type Trouble = 'failing' | 'signed-out' | 'outdated'

/** With the window's sign-in there, so only where `whoAnswers` has just told that it is the right server. */
export const askSignedIn = (
  origin: string,
  route: string,
  { headers, ...sending }: Asking & { readonly headers?: Readonly<Record<string, string>> },
) => ask(origin + route, { wholeMs: LOOK_MS, ...sending, credentials: 'include', headers: { ...headers, origin } })
type Asking = Omit<Sending, 'headers'> & { readonly maxBytes?: number }

/** The same for what nobody waits for. It may take as long as it is given. */
export const askSignedInBehind = (origin: string, route: string, { wholeMs = LOOK_MS, ...sending }: Asking) =>
  askSignedIn(origin, route, { ...sending, headers: BACKGROUND_HEADERS, silenceMs: wholeMs, wholeMs })

/** What stands in the way by the answer's status alone; nothing when it is a success. */
export function troubleWith(
  answer: Answer,
  means: Readonly<Record<number, Trouble>> = { 401: 'signed-out', 403: 'signed-out' },
): Trouble | undefined {
  const unread = answer.outcome === 'nothing' || (answer.outcome === 'in-between' && answer.why === 'too large')
  if (unread) return 'failing'
  return answer.ok ? undefined : (means[answer.status] ?? 'failing')
}

const session = v.object({ kind: v.literal('session'), own: v.unknown(), environmentId: v.unknown() })

/** Whether the window's sign-in at a server is its one owner's. */
export async function whoseServer(
  { origin, environmentId }: { readonly origin: string; readonly environmentId: string },
  sending: Asking,
): Promise<'own' | 'not-own' | Trouble> {
  const answer = await askSignedIn(origin, '/api/auth/session', sending)
  const trouble = troubleWith(answer)
  if (trouble) return trouble
  const said = v.safeParse(session, answer.outcome === 'answer' ? answer.json : undefined)
  // Through a tunnel, the server may take the request for its own machine's: that is no sign-in of the window's.
  if (!said.success) return 'signed-out'
  const { own, environmentId: named } = said.output
  return own === true && (typeof named !== 'string' || named === environmentId) ? 'own' : 'not-own'
}
