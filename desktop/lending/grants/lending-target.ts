import type { CloudAccountClient } from '../../cloud/cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { otherOwnClouds } from '../../cloud/clouds/own-clouds.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { isHandSaved } from '../../places/environments/hand-saved.ts'
import { OWN_HOME } from './servers.ts'
import type { SignIn } from './standing.ts'

/** What the hosted service said last of an account's own Clouds. */
interface Known {
  readonly account: string
  readonly mine: string | undefined
  readonly others: readonly { readonly id: string; readonly origin: string | null }[]
}

/**
 * Which places this computer is lent to by itself, and how the person's sign-in counts for each. The hosted service alone
 * says which Clouds are their own; no page and no server is asked.
 */
export function createLendingTarget({
  client,
  places,
  ownHome,
  isStranded,
}: {
  /** Nothing before there is one. */
  client(): Pick<CloudAccountClient, 'state' | 'isQuiet'> | undefined
  /** All saved servers and Clouds. */
  places(): readonly RemoteEntry[]
  /** The server of the person's own where their bots live. */
  ownHome(): { readonly origin: string; readonly environmentId: string } | undefined
  /** This computer runs a workspace whose person can reach no bots. */
  isStranded(): boolean
}) {
  let known: Known | undefined

  function read() {
    const account = client()
    if (!account || account.isQuiet() || isStranded()) return undefined
    const state = account.state()
    const id = state.account?.id
    known = id === undefined ? undefined : heard(id, state)
    const signIn: SignIn = {
      status: state.message === 'restoring' && state.status === 'signed-out' ? 'restoring' : state.status,
      accountId: id ?? null,
      origin: state.status === 'connected' ? (state.machine?.origin ?? null) : null,
    }
    return { signIn, known }
  }

  /** What isn't said, or can't be read, is as it was: lending to a Cloud doesn't end by a word that is missing. */
  function heard(id: string, { status, machine, clouds, unread = [] }: CloudAccountState): Known {
    const before = known?.account === id ? known : undefined
    const isOver = status === 'connected' ? machine?.origin : undefined
    const unsaid = (before?.others ?? []).filter((cloud) => !clouds || unread.includes(cloud.id))
    return { account: id, mine: isOver ?? before?.mine, others: [...otherOwnClouds(clouds), ...unsaid] }
  }

  const isOwnHome = ({ origin }: RemoteEntry) => ownHome()?.origin === origin
  const isOther = (known: Known | undefined, { cloud, origin }: RemoteEntry) =>
    cloud !== undefined && known?.others.some((other) => other.origin === origin) === true

  const cloudAt = (origin: string | undefined) => places().find((place) => place.origin === origin)

  return {
    myCloud: () => cloudAt(read()?.known?.mine),
    /** The places, My Cloud first. */
    ownClouds(): readonly RemoteEntry[] {
      const known = read()?.known
      const mine = cloudAt(known?.mine)
      const others = places().filter((place) => place !== mine && isOther(known, place))
      const home = places().filter((place) => isOwnHome(place) && isHandSaved(place))
      return [...(mine ? [mine] : []), ...others, ...home]
    },
    /** For My Cloud without a place, and for every place that isn't the person's: no grant elsewhere fits that. */
    signIn(place?: RemoteEntry): SignIn | undefined {
      const home = ownHome()
      if (home && place?.origin === home.origin)
        return { status: 'connected', accountId: OWN_HOME + home.environmentId, origin: home.origin }
      const now = read()
      return now && place && isOther(now.known, place) ? { ...now.signIn, origin: place.origin } : now?.signIn
    },
  }
}
