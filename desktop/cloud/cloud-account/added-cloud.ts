import type { AddedCloud } from '../clouds/account-state.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { otherOwnClouds } from '../clouds/own-clouds.ts'
import type { KeptPurchase, Purchase } from './kept-purchase.ts'

type Clouds = readonly CloudListEntry[] | undefined

/** The first of the person's further Clouds that waits to be paid for. */
export function waitingCloud(clouds: Clouds, tier: string | null = null): AddedCloud | undefined {
  const waiting = otherOwnClouds(clouds).find(({ status }) => status === 'checkout')
  return waiting && { cloudId: waiting.id, name: waiting.name, color: waiting.color, tier: waiting.tier ?? tier }
}

/** Takes up a purchase that the session tells of: begun before the app was started, or somewhere else. */
export function followWaitingCloud(adding: KeptPurchase<AddedCloud>, clouds: Clouds) {
  const kept = adding.current()
  const waiting = waitingCloud(clouds, kept?.bought.tier)
  if (!waiting) return
  if (!kept) adding.keep(waiting)
  else if (kept.bought.cloudId === null) adding.change({ bought: waiting })
}

/** Whether the person may be paying at this moment. A Cloud that the session told of is followed at the usual pace. */
export function isBeingPaid(purchase: Purchase<AddedCloud> | undefined, clouds: Clouds): boolean {
  if (!purchase?.url || purchase.done) return false
  const listed = clouds?.find(({ id }) => id === purchase.bought.cloudId)
  return !listed || listed.status === 'checkout'
}
