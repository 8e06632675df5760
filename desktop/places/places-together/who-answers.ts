import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'

export const LOOK_MS = 10_000
export const identity = v.pipe(v.string(), v.regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i))
const description = v.object({
  environmentId: identity,
  capabilities: v.fallback(v.record(v.string(), v.unknown()), {}),
})
const read = cleaner(description)

export interface WhoAnswers {
  readonly environmentId: string
  readonly kind: 'own-server' | 'home-computer'
  readonly capabilities: Readonly<Record<string, unknown>>
}

/** Whether a server says that it takes all bots of a person's, moves a single one, or gives one back. */
export const isAble = ({ capabilities }: Pick<WhoAnswers, 'capabilities'>, what: 'move' | 'botMove' | 'moveBack') =>
  Number(capabilities[what]) >= 1

/**
 * Asks who answers at a saved server's address, as a stranger would. Ask this before anything of the person's goes there,
 * a cookie included: an address can lead to another server by now.
 */
export async function whoAnswers(
  origin: string,
  net: { readonly fetch: Fetch; readonly clock?: Clock },
): Promise<WhoAnswers | undefined> {
  const answer = await ask(origin + DESCRIPTOR, { ...net, credentials: 'omit', wholeMs: LOOK_MS })
  const server = answer.outcome === 'answer' && answer.ok ? read(answer.json) : undefined
  if (!server) return undefined
  const { environmentId, capabilities } = server
  // The desktop app on another computer keeps its server up to date.
  return {
    environmentId,
    capabilities,
    kind: capabilities.selfUpdate === 'desktop-managed' ? 'home-computer' : 'own-server',
  }
}
