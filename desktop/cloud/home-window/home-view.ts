import { withoutMissing } from '../../ground/forms.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { cloudState } from '../clouds/listed-cloud.ts'
import type { CloudOperation } from '../clouds/operation.ts'
import type { OwnServer } from './home.ts'

/** What this computer's screen says while a place isn't shown. */
export interface HomeView {
  readonly screen:
    | 'opening'
    | 'waking'
    | 'setup'
    | 'offline'
    | 'signin'
    | 'working'
    | 'plan'
    | 'ended'
    | 'checkout'
    | 'payment'
  /** A team's or another own Cloud's; none for My Cloud. */
  readonly name?: string | undefined
  /** Of a Cloud that is being set up; "checking" also while its name isn't known everywhere. */
  readonly step?: string | undefined
  readonly slow?: true | undefined
  /** Why My Cloud doesn't answer, in the service's words or as the person's network seems to have it. */
  readonly cause?: 'host' | 'no_answer' | 'network' | undefined
  readonly reason?: string | undefined
  readonly host?: string | undefined
  /** It opens only when the person tries again. */
  readonly held?: true | undefined
  /** When the service lets this app ask again. */
  readonly retryAt?: number | undefined
  /** Another account is signed in. */
  readonly other?: true | undefined
  readonly operation?: CloudOperation | undefined
  readonly machine?: string | undefined
  /** The team's owner can mend it, not this person. */
  readonly member?: true | undefined
  readonly deleteAt?: number | undefined
  readonly removable?: true | undefined
}

/** While the server of the person's own that has the bots can't be shown; with a word on why where that is theirs to mend. */
export const botsAreOn = ({ name }: OwnServer, why = ''): HomeView => ({
  screen: 'offline',
  name,
  reason: `Your bots are on ${name}. ${why}`.trim(),
})

/** The screen of a listed Cloud that doesn't open; nothing for one that does. */
export function cloudScreen(entry: CloudListEntry | undefined): HomeView | undefined {
  const screen = cloudState(entry)
  if (!entry || !screen) return undefined
  const { name, deleteAfter, removable, setup } = entry
  if (screen === 'setup') return withoutMissing({ screen, step: setup?.step })
  return withoutMissing({ screen, name, deleteAt: screen === 'ended' ? deleteAfter : undefined, removable })
}
