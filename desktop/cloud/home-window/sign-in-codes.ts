import { type Clock, isWithin, wait } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudHomeGrant } from '../clouds/pairing-grant.ts'
import { type CodeWaits, PAIR_FLOOR_MS } from './code-waits.ts'
import type { PlaceToOpen } from './window-plan.ts'

/** The service gives few codes. Of clicks that follow each other this fast, only the last has one asked for. */
const FAST_CLICKS_MS = 1_000
const LAST_CLICK_MS = 300

export type SignInCodes = ReturnType<typeof createSignInCodes>

/** Codes that sign the window in at a place once. All of them are asked for here, so that the waits hold for each. */
export function createSignInCodes({
  account,
  waits,
  clock,
  log,
}: {
  account: () => Pick<CloudAccountClient, 'state' | 'pairHome' | 'pairTeam'> | undefined
  waits: CodeWaits
  clock: Clock
  log: (line: string) => void
}) {
  let askedAt = Number.NEGATIVE_INFINITY

  /** Nothing when there is none now; "gone" when the place isn't the person's any more. */
  return async function codeFor(
    { kind, id, origin, ...place }: PlaceToOpen,
    signal?: AbortSignal,
  ): Promise<CloudHomeGrant | 'gone' | undefined> {
    const client = account()
    const held = (waits.until(origin) ?? 0) - clock.now()
    if (!client || held > PAIR_FLOOR_MS) return undefined
    // A second click on a place comes so soon after the first.
    if (held > 0) await wait(clock, held)
    signal?.throwIfAborted()
    if (isWithin(FAST_CLICKS_MS, askedAt, clock.now())) await wait(clock, LAST_CLICK_MS)
    signal?.throwIfAborted()
    askedAt = clock.now()
    waits.asking(origin)
    try {
      return await (kind === 'team' ? client.pairTeam(id ?? '') : client.pairHome(kind === 'own' ? id : undefined))
    } catch (error) {
      signal?.throwIfAborted()
      // Only the service's word takes a place away: while it is silent there is just no code.
      if (Object(error).gone && kind !== 'cloud' && client.state().status === 'connected') return 'gone'
      waits.failed(origin, { error })
      log(`home: no sign-in code for ${nameOf(place)} (${reasonOf(error)})`)
      return undefined
    }
  }
}

export const nameOf = ({ name }: Pick<PlaceToOpen, 'name'>) => name ?? 'My Cloud'
