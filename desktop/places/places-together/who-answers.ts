import * as v from 'valibot'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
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

/** What a server can do, as it says itself. */
type Ability =
  /** It takes all bots of a person's, moves a single one, or gives one back. */
  | ('move' | 'botMove' | 'moveBack')
  /** Its bots can be linked with those of another place. */
  | 'botLink'
  /** It links My Cloud by itself once it is invited; and it invites. */
  | ('botLinkDial' | 'botLinkInvite')
  /** It keeps a switch for each linked place: whether the bots there may run commands here. */
  | 'botLinkCommands'

/** Whether a server says that it can do something, in this way or a newer one. */
export const isAble = ({ capabilities }: Pick<WhoAnswers, 'capabilities'>, what: Ability, level = 1) =>
  Number(capabilities[what]) >= level

/**
 * Asks who answers at a saved server's address, as a stranger would. Ask this before anything of the person's goes there,
 * a cookie included: an address can lead to another server by now.
 */
export async function whoAnswers(
  origin: string,
  net: { readonly fetch: Fetch; readonly clock?: Clock },
): Promise<WhoAnswers | undefined> {
  const sending = { ...net, credentials: 'omit', headers: BACKGROUND_HEADERS, wholeMs: LOOK_MS } as const
  const answer = await ask(origin + DESCRIPTOR, sending)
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
