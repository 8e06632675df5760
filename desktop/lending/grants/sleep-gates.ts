import type { CloudPower } from '../../cloud/clouds/machine.ts'
import { type CloudPowerGate, createCloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import type { Clock } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'

/** Says of each Cloud whether it sleeps. What reaches a Cloud wakes it, and one that sleeps holds up no other. */
export function createSleepGates({
  mine,
  isMine,
  isCloud,
  isSignedIn,
  powerOf,
  clock,
}: {
  /** My Cloud's, which all background work shares. */
  readonly mine: CloudPowerGate
  isMine(place: RemoteEntry): boolean
  /** Whether it is lent this computer as a Cloud of the person's own. */
  isCloud(place: RemoteEntry): boolean
  isSignedIn(): boolean
  /** The hosted service's word on a Cloud at this address. */
  powerOf(origin: string): CloudPower | undefined
  /** The time of day. */
  readonly clock: Clock
}) {
  const others = new Map<string, CloudPowerGate>()
  /** Those that slept when the service last said anything of them. */
  const asleep = new Set<string>()

  /** Nothing for a server that never sleeps. */
  function of(place: RemoteEntry): CloudPowerGate | undefined {
    if (isMine(place)) return mine
    if (!isCloud(place)) return undefined
    const known = others.get(place.origin)
    if (known) return known
    const gate = createCloudPowerGate({ power: () => powerOf(place.origin), clock })
    others.set(place.origin, gate)
    return gate
  }

  return {
    of,
    asleep(place: RemoteEntry): boolean {
      const sleeps = of(place)?.asleep() === true
      if (sleeps) asleep.add(place.origin)
      else if (isSignedIn()) asleep.delete(place.origin)
      return sleeps
    },
    /** Also while nobody is signed in, and the service says nothing: whatever slept then sleeps on. */
    mayBeAsleep: (place: RemoteEntry): boolean => of(place)?.asleep() === true || asleep.has(place.origin),
    /** The service may say something else now. My Cloud's gate hears it by itself. */
    changed() {
      for (const gate of others.values()) gate.changed()
    },
  }
}
