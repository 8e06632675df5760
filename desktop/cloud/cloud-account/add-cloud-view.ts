import { withoutMissing } from '../../ground/forms.ts'
import { swatchColor } from '../../ground/saved-places/swatches.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { cloudSetupProgress } from '../clouds/listed-cloud.ts'
import type { CloudOffer } from '../clouds/offer.ts'
import { ownCloud } from '../clouds/own-clouds.ts'

/** What a page that sells Clouds may show: no account, id or address. */
export function addCloudView(state: CloudAccountState | undefined, offer: CloudOffer | undefined) {
  if (state?.status !== 'connected') return { signedIn: false }
  const { clouds, machine, addCloud, organizations, adding } = state
  const own = (clouds ?? []).filter(ownCloud)
  const hasCloud = machine !== undefined || own.length > 0
  const home = clouds?.find(({ primary }) => primary)
  const refused = addCloud?.canAdd === false

  return withoutMissing({
    signedIn: true,
    /** Without one, the first is bought on this computer's own page. */
    hasCloud,
    /** An older service sells one Cloud for each account. */
    supported: clouds !== undefined,
    canAdd: clouds !== undefined && !refused,
    blocked: refused ? addCloud.blocked : undefined,
    offer: offer ?? null,
    count: Math.max(own.length, hasCloud ? 1 : 0),
    organizations: organizations && withoutPlan(organizations),
    home: home && { name: home.name, color: swatchColor(home.color) },
    adding: adding && purchaseView(adding, clouds),
  })
}

function withoutPlan({ planCloudId: _, ...plan }: NonNullable<CloudAccountState['organizations']>) {
  return plan
}

function purchaseView(
  { cloudId, ...purchase }: NonNullable<CloudAccountState['adding']>,
  clouds: readonly CloudListEntry[] = [],
) {
  const listed = clouds.find(({ id }) => id === cloudId)
  return withoutMissing({
    ...purchase,
    status: purchaseStatus(listed),
    progress: listed && cloudSetupProgress(listed),
  })
}

function purchaseStatus(listed: CloudListEntry | undefined) {
  if (!listed || listed.status === 'checkout') return 'checkout'
  if (isThere(listed)) return 'ready'
  return listed.status === 'setting_up' || listed.status === 'ready' ? 'setting_up' : 'problem'
}

/** Whether a Cloud can be opened. One that the service hasn't heard from lately can, and says so itself. */
export const isThere = ({ status, origin }: CloudListEntry) =>
  origin !== null && (status === 'ready' || status === 'offline')
