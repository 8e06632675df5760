import { stepAfter } from '../../ground/backoff.ts'
import type { Clock } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CodeWaits } from './code-waits.ts'
import type { HomeView } from './home-view.ts'
import type { RightServerNeeds } from './right-server.ts'
import type { PlaceToOpen } from './window-plan.ts'

/** A wake or look that takes longer hands over from the startup screen to this computer's, which says the same. */
const HANDOFF_MS = 6_000
/** Whoever clicked on another page sees by then that it counts. */
const CLICKED_MS = 3_000
const RETRY_MS = [2_000, 4_000, 8_000, 15_000, 30_000]
const NAME_RETRY_MS = [5_000, 10_000, 20_000, 40_000, 60_000]
const WORKING_MS = 15_000

export interface ScreenNeeds {
  readonly window: Pick<RightServerNeeds['window'], 'here' | 'toScreen'>
  /** The startup screen's line. */
  readonly say: (line: string) => void
  readonly publish: (view: HomeView) => void
  readonly clock: Clock
  readonly t: NativeText
}

/** This computer's screen, which stands in for a place in the window while that opens or is away. */
export function createScreen({
  window,
  say,
  publish,
  isSignedOut,
  nameTries,
  waits,
  look,
  clock,
  t,
}: ScreenNeeds & {
  readonly isSignedOut: () => boolean
  /** How often a brand-new Cloud's name was looked for before this time. */
  readonly nameTries: () => number | undefined
  readonly waits: Pick<CodeWaits, 'until'>
  /** The place may open by now. */
  readonly look: () => unknown
}) {
  /** Why the place can't be shown. */
  let reason: HomeView | undefined
  /** How it goes while a place opens. */
  let status: { readonly screen: 'opening' | 'waking'; readonly name: string | undefined } | undefined
  let tries = 0
  /** The one timer: for the place to open, or else for the next look. */
  let callOff = () => {}

  function view(): HomeView {
    if (reason) return reason
    if (status) return withoutMissing(status)
    return { screen: isSignedOut() ? 'signin' : 'opening' }
  }

  function splash(now: 'opening' | 'waking', name: string | undefined) {
    const key = `native.splash.${now}`
    say(name ? t(`${key}Named`, { name }) : t(`${key}Cloud`))
  }

  const screen = {
    view,
    /** Whether it says why a place can't be shown. */
    hasReason: () => reason !== undefined,
    /** Whether it stands in for a place, or does so when the window has nothing else to show. */
    standsIn: () => reason !== undefined || status !== undefined,

    /** How it goes with a place that opens. The page that is there may stay meanwhile. */
    tell(now: 'opening' | 'waking', { name }: { readonly name?: string | undefined }) {
      status = { screen: now, name }
      // It answers after all.
      if (now === 'waking') reason = undefined
      splash(now, name)
      publish(view())
    },
    /** Takes the window from the page at this address, if there is one, should the place take long. */
    handOver({ origin }: PlaceToOpen, address: string) {
      // A page that is signed in anew stays as it is, and this computer's own says by itself that My Cloud wakes.
      const isTold = () => URL.parse(address)?.origin === origin || (window.here() && status?.screen === 'waking')
      callOff()
      callOff = clock.after(address ? CLICKED_MS : HANDOFF_MS, () => {
        if (status && !isTold()) window.toScreen()
      })
    },
    /** The place can't be shown. Most reasons pass, so the window looks again. */
    show(why: HomeView, place?: PlaceToOpen) {
      reason = withoutMissing({ ...why, name: why.name ?? place?.name })
      screen.rest()
      splash('opening', reason.name)
      publish(view())
      window.toScreen()
      const after = lookAgainAfter(why, (why.step === 'checking' ? nameTries() : undefined) ?? tries++)
      if (after === undefined) return
      const held = place && waits.until(place.origin)
      const ms = held === undefined ? after : Math.min(after, Math.max(0, held - clock.now()))
      callOff = clock.after(ms, look)
    },

    /** Nothing opens any more, or a page itself says how it goes from here on. */
    rest() {
      callOff()
      status = undefined
    },
    /** The person wants something else than what it is about. */
    forget() {
      screen.rest()
      reason = undefined
    },
    /** The window shows what it should. */
    end() {
      screen.forget()
      tries = 0
      publish(view())
    },
  }
  return screen
}

/** When the window looks again by itself after so many looks; nothing where only news or the person ends the screen. */
function lookAgainAfter({ screen, step, held, cause }: HomeView, tries: number): number | undefined {
  if (held) return undefined
  const wait = stepAfter(tries + 1, RETRY_MS)
  if (screen === 'setup') return step === 'checking' ? stepAfter(tries + 1, NAME_RETRY_MS) : undefined
  if (screen === 'working') return Math.min(wait, WORKING_MS)
  const mayComeBack = screen === 'offline' || screen === 'plan' || cause !== undefined
  return mayComeBack ? wait : undefined
}
