import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudSession } from '../../places/switching/cloud-places.ts'
import { isSignInPage } from '../../places/switching/shown-page.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { cloudHomeConnectUrl } from '../clouds/cloud-places.ts'
import { cloudUnreachableCause, cloudUnreachableText } from '../clouds/my-cloud.ts'
import { asleepAnswer, type CloudPowerGate, openSleepingCloud } from '../clouds/power-gate.ts'
import { type Asked, askAnew } from './ask-anew.ts'
import type { CloudLook, CodeWaits } from './code-waits.ts'
import type { HomeView } from './home-view.ts'
import { nameOf, type SignInCodes } from './sign-in-codes.ts'
import type { PlaceToOpen } from './window-plan.ts'

/** So that the person reads within three seconds that a place doesn't answer. */
const LOOK_MS = 2_500
/** One that is silent for so long may have fallen asleep since the service last spoke of it. */
const SILENT_MS = 1_000
/** A page that takes longer has not loaded. */
export const OPEN_MS = 30_000

type Account = Asked & Pick<CloudAccountClient, 'power' | 'wakeHome' | 'setWaking'>

/** How an opening ends: the place's page is there, this computer's screen says why not, or the place is gone. */
type Opened = 'loaded' | 'gone' | HomeView

export interface OpeningNeeds {
  readonly account: () => Account | undefined
  /** With the window's sign-in. */
  readonly fetch: Fetch
  /** The window's own at a Cloud; nothing where it is signed out. */
  readonly sessionAt: (origin: string, limitMs: number) => Promise<CloudSession | undefined>
  /** What others had the window keep for a Cloud's whole domain. */
  readonly dropOthersCookies: (origin: string) => Promise<unknown>
  readonly gate: CloudPowerGate
  readonly waits: CodeWaits
  readonly codeFor: SignInCodes
  /** Its page is there, on a session that ends then. */
  readonly opened: (place: PlaceToOpen, sessionEndsAt: number | undefined) => void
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

interface Way {
  readonly open?: 'phone' | undefined
  /** Where in the place the person was. */
  readonly route?: string | undefined
  /** The address of the place's own page, which is on screen and was refused as signed out. */
  readonly refused?: string | undefined
  readonly signal: AbortSignal
}

/** The road to a place, from the first look to its page. Whoever ends it by `signal` hears nothing more of it. */
export function createOpening(needs: OpeningNeeds) {
  const { account, fetch, sessionAt, dropOthersCookies, gate, waits, codeFor, opened, load } = needs
  const { saying, nameMissing, clock, t, log } = needs

  return async function openPlace(place: PlaceToOpen, { open, route, refused, signal }: Way): Promise<Opened> {
    const { kind, origin } = place
    // One that wakes doesn't answer yet either.
    const sleeps = () => kind === 'cloud' && (gate.asleep() || account()?.power()?.state === 'waking')
    // One that refused something is awake.
    let asleep = !refused && sleeps()
    saying(asleep ? 'waking' : 'opening', place)
    if (!asleep && !refused) {
      const answer = await look(place, signal)
      signal.throwIfAborted()
      waits.looked(origin, answer)
      if (answer === 'asleep' && kind === 'cloud') gate.hold()
      asleep = answer !== 'yes' && sleeps()
      if (asleep) saying('waking', place)
      else if (answer !== 'yes') {
        return (answer === 'no' && (await nameMissing(place))) || offline(place, { unreached: true })
      }
    }

    const session = asleep ? await wakeAndAsk(origin) : await sessionAt(origin, 5_000)
    signal.throwIfAborted()
    // The page asked for what isn't the person's.
    if (session && refused && !isSignInPage(refused)) return 'loaded'
    if (refused && !waits.renews(origin)) return offline(place, {})
    const grant = session ? undefined : await codeFor(place, signal)
    signal.throwIfAborted()
    if (grant === 'gone') return 'gone'
    if (!session && !grant) return noCode(place)

    const address = cloudHomeConnectUrl({ origin, grant }, clock.now(), { open, route })
    const loaded = load(address, place, signal).then(() => true)
    // Whoever chose this place hears at once that another one took its turn.
    const overtaken = new Promise<void>((done) => signal.addEventListener('abort', () => done()))
    if (await Promise.race([loaded, overtaken, wait(clock, OPEN_MS)])) {
      if (kind === 'cloud') gate.woke()
      opened(place, session?.expiresAt)
      return 'loaded'
    }
    signal.throwIfAborted()
    log(`home: ${nameOf(place)} didn't load in 30 s`)
    waits.failed(origin, { page: true })
    return offline(place, {})
  }

  /** Never counts as the person's use. */
  async function look({ kind, origin }: PlaceToOpen, signal: AbortSignal): Promise<CloudLook> {
    const client = kind === 'cloud' ? account() : undefined
    const callOff = clock.after(SILENT_MS, () => client && void askAnew(client, clock))
    const answer = await ask(`${origin}/api/health`, {
      fetch,
      signal,
      credentials: 'include',
      redirect: 'manual',
      headers: BACKGROUND_HEADERS,
      wholeMs: LOOK_MS,
      clock,
    })
    callOff()
    if (answer.outcome === 'nothing') return 'no'
    if (asleepAnswer(answer)) return 'asleep'
    return answer.status >= 500 ? 'failing' : 'yes'
  }

  function wakeAndAsk(origin: string) {
    const client = account()
    const power = client?.power()
    return openSleepingCloud({
      power: power && power.state !== 'awake' ? power : { state: 'asleep' },
      wake: async () => client?.wakeHome(),
      signedIn: (limitMs) => sessionAt(origin, limitMs),
      waking: (on) => client?.setWaking(on),
      clock,
    })
  }

  function noCode(place: PlaceToOpen): HomeView {
    const { status = '' } = account()?.state() ?? {}
    const mustSignIn = ['reauth-required', 'signed-out', 'connecting'].includes(status)
    return mustSignIn ? { screen: 'signin' } : offline(place, {})
  }

  function offline({ kind, origin }: PlaceToOpen, { unreached = false }): HomeView {
    const state: CloudAccountState | undefined = account()?.state()
    // It may refuse whatever comes with them. The next try goes without.
    dropOthersCookies(origin).catch(() => {})
    // It may be gone, or answer elsewhere by now. Only whoever is signed in hears of that.
    const isUntold = state?.status === 'reauth-required' || state?.status === 'connecting'
    if (unreached && isUntold) return { screen: 'signin', cause: 'no_answer' }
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
