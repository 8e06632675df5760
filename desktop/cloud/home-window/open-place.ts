import { BACKGROUND_HEADERS } from '../../ground/background.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { cloudHomeConnectUrl } from '../clouds/cloud-places.ts'
import { cloudUnreachableCause, cloudUnreachableText } from '../clouds/my-cloud.ts'
import type { CloudHomeGrant } from '../clouds/pairing-grant.ts'
import { asleepAnswer, type CloudPowerGate, openSleepingCloud } from '../clouds/power-gate.ts'
import { type CloudLook, type CodeWaits, PAIR_FLOOR_MS } from './code-waits.ts'
import type { HomeView } from './home-view.ts'
import type { PlaceToOpen } from './plan.ts'

/** So that the person reads within three seconds that a place doesn't answer. */
const LOOK_MS = 2_500
/** The service gives few codes. Of clicks that follow each other this fast, only the last has one asked for. */
const FAST_CLICKS_MS = 1_000
const LAST_CLICK_MS = 300
/** A page that takes longer has not loaded. */
export const OPEN_MS = 30_000

type Account = Pick<CloudAccountClient, 'state' | 'power' | 'wakeHome' | 'setWaking' | 'pairHome' | 'pairTeam'>

/** How an opening ends: the place's page is there, this computer's screen says why not, or the place is gone. */
export type Opened = 'loaded' | 'gone' | HomeView

export interface OpeningNeeds {
  readonly account: () => Account | undefined
  /** With the window's sign-in. */
  readonly fetch: Fetch
  readonly signedIn: (origin: string, limitMs: number) => Promise<boolean>
  readonly gate: CloudPowerGate
  readonly waits: CodeWaits
  /** Moves the window there. Settles once a page of the place itself stands, or never. */
  readonly load: (address: string, place: PlaceToOpen, signal: AbortSignal) => Promise<void>
  /** Says how it goes. */
  readonly saying: (status: 'opening' | 'waking', place: PlaceToOpen) => void
  /** What a brand-new Cloud shows whose name isn't known everywhere yet; nothing for any other. */
  readonly nameMissing: (place: PlaceToOpen) => Promise<HomeView | undefined>
  readonly clock: Clock
  readonly t: NativeText
  readonly log: (line: string) => void
}

/** The road to a place, from the first look to its page. Whoever ends it by `signal` hears nothing more of it. */
export function createOpening(needs: OpeningNeeds) {
  const { account, fetch, signedIn, gate, waits, load, saying, nameMissing, clock, t, log } = needs

  let codeAskedAt = Number.NEGATIVE_INFINITY

  return async function openPlace(
    place: PlaceToOpen,
    { open, signal }: { open?: 'phone' | undefined; signal: AbortSignal },
  ): Promise<Opened> {
    const { kind, origin } = place
    // One that wakes doesn't answer yet either.
    let asleep = kind === 'cloud' && (gate.asleep() || account()?.power()?.state === 'waking')
    saying(asleep ? 'waking' : 'opening', place)
    if (!asleep) {
      const answer = await look(origin, signal)
      signal.throwIfAborted()
      waits.looked(origin, answer)
      if (answer === 'asleep' && kind === 'cloud') {
        gate.hold()
        asleep = true
        saying('waking', place)
      } else if (answer !== 'yes') {
        return (answer === 'no' && (await nameMissing(place))) || offline(place, { unreached: true })
      }
    }

    const isIn = asleep ? await wakeAndAsk(origin) : await signedIn(origin, 5_000)
    signal.throwIfAborted()
    const grant = isIn ? undefined : await code(place, signal)
    signal.throwIfAborted()
    if (grant === 'gone') return 'gone'
    if (!isIn && !grant) return noCode(place)

    const address = cloudHomeConnectUrl({ origin, grant }, clock.now(), { open })
    const loaded = load(address, place, signal).then(() => true)
    if (await Promise.race([loaded, wait(clock, OPEN_MS)])) {
      if (kind === 'cloud') gate.woke()
      return 'loaded'
    }
    signal.throwIfAborted()
    log(`home: ${nameOf(place)} didn't load in 30 s`)
    waits.failed(origin, { page: true })
    return offline(place, {})
  }

  /** Never counts as the person's use. */
  async function look(origin: string, signal: AbortSignal): Promise<CloudLook> {
    const answer = await ask(`${origin}/api/health`, {
      fetch,
      signal,
      credentials: 'include',
      redirect: 'manual',
      headers: BACKGROUND_HEADERS,
      wholeMs: LOOK_MS,
    })
    if (answer.outcome === 'nothing') return 'no'
    if (asleepAnswer(answer)) return 'asleep'
    return answer.status >= 500 ? 'failing' : 'yes'
  }

  function wakeAndAsk(origin: string): Promise<boolean> {
    const client = account()
    const power = client?.power()
    return openSleepingCloud({
      power: power && power.state !== 'awake' ? power : { state: 'asleep' },
      wake: async () => client?.wakeHome(),
      signedIn: (limitMs) => signedIn(origin, limitMs),
      waking: (on) => client?.setWaking(on),
      clock,
    })
  }

  async function code(
    { kind, id, origin, ...place }: PlaceToOpen,
    signal: AbortSignal,
  ): Promise<CloudHomeGrant | 'gone' | undefined> {
    const client = account()
    const held = (waits.until(origin) ?? 0) - clock.now()
    if (!client || held > PAIR_FLOOR_MS) return undefined
    // A second click on a place comes so soon after the first.
    if (held > 0) await wait(clock, held)
    signal.throwIfAborted()
    if (Math.abs(clock.now() - codeAskedAt) < FAST_CLICKS_MS) await wait(clock, LAST_CLICK_MS)
    signal.throwIfAborted()
    codeAskedAt = clock.now()
    waits.asking(origin)
    try {
      return await (kind === 'team' ? client.pairTeam(id ?? '') : client.pairHome(kind === 'own' ? id : undefined))
    } catch (error) {
      signal.throwIfAborted()
      // Only the service's word takes a place away: while it is silent there is just no code.
      if (Object(error).gone && client.state().status === 'connected') return 'gone'
      waits.failed(origin, { error })
      log(`home: no sign-in code for ${nameOf(place)} (${reasonOf(error)})`)
      return undefined
    }
  }

  function noCode(place: PlaceToOpen): HomeView {
    const status = account()?.state().status
    const mustSignIn = status === 'reauth-required' || status === 'signed-out'
    return mustSignIn ? { screen: 'signin' } : offline(place, {})
  }

  function offline({ kind, origin }: PlaceToOpen, { unreached = false }): HomeView {
    const state: CloudAccountState | undefined = account()?.state()
    const mine = kind === 'cloud'
    const cause = mine ? cloudUnreachableCause(state, origin) : undefined
    const host = mine && unreached && !cause ? waits.unreachedHost(origin) : undefined
    return withoutMissing({
      screen: 'offline' as const,
      cause: cause ?? (host ? ('network' as const) : undefined),
      reason: cause && cloudUnreachableText(state, origin, t),
      host,
      retryAt: waits.limited(origin) ? waits.until(origin) : undefined,
    })
  }
}

export const nameOf = ({ name }: Pick<PlaceToOpen, 'name'>) => name ?? 'My Cloud'
