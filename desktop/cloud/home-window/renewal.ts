import type { Clock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import { redeemCode } from '../clouds/pairing-grant.ts'
import type { CodeWaits } from './code-waits.ts'
import type { SignInCodes } from './sign-in-codes.ts'
import type { PlaceToOpen } from './window-plan.ts'

/** A team's Cloud ends each session within the hour. */
const RENEW_MS = 45 * 60_000
/** So long before the end that a session names. */
const EARLY_MS = 10 * 60_000
const AGAIN_MS = 5 * 60_000

/** Signs the window in anew at the team's Cloud on screen before its session ends. The page stays as it is. */
export function createRenewal({
  codeFor,
  waits,
  fetch,
  isShown,
  gone,
  clock,
}: {
  codeFor: SignInCodes
  waits: CodeWaits
  /** With the window's cookies. */
  fetch: Fetch
  isShown: (place: PlaceToOpen) => boolean
  /** The team is the person's no more. */
  gone: (place: PlaceToOpen) => unknown
  clock: Clock
}) {
  let next: { readonly place: PlaceToOpen; readonly dueAt: number; readonly off: () => void } | undefined
  let underWay: { readonly origin: string; readonly done: Promise<void> } | undefined

  function plan(place: PlaceToOpen, dueAt: number, tryAt = dueAt) {
    next?.off()
    next = { place, dueAt, off: clock.after(Math.max(0, tryAt - clock.now()), () => begin(place, dueAt)) }
  }

  function begin(place: PlaceToOpen, dueAt: number) {
    if (underWay?.origin === place.origin) return
    const own = { origin: place.origin, done: renew(place, dueAt).finally(over) }
    underWay = own
    function over() {
      if (underWay === own) underWay = undefined
    }
  }

  async function renew(place: PlaceToOpen, dueAt: number) {
    if (!isShown(place)) return
    const grant = await codeFor(place)
    if (!isShown(place)) return
    if (grant === 'gone') return void gone(place)
    const isTaken = grant && (await redeemCode({ ...grant, label: 'Marlzelk app', fetch }))
    if (isTaken) waits.loaded(place.origin)
    else if (grant) waits.failed(place.origin, { page: true })
    if (!isShown(place)) return
    if (isTaken) plan(place, clock.now() + RENEW_MS)
    else plan(place, dueAt, clock.now() + AGAIN_MS)
  }

  function stop() {
    next?.off()
    next = undefined
  }

  return {
    /** A place opened, on a session that ends then. Only a team's is renewed: all others last. */
    opened(place: PlaceToOpen, endsAt = Number.POSITIVE_INFINITY) {
      stop()
      if (place.kind === 'team') plan(place, Math.min(clock.now() + RENEW_MS, endsAt - EARLY_MS))
    },
    /** Timers stand still while the computer sleeps: what fell due meanwhile is done now. Settles once it is. */
    async catchUp() {
      if (next && next.dueAt <= clock.now()) begin(next.place, next.dueAt)
      else if (next) plan(next.place, next.dueAt)
      await underWay?.done
    },
    stop,
  }
}
