import { isRoute, type Route, type RouteChange } from './companion/settings.ts'
import type { SettingsFile } from './companion/settings-file.ts'
import type { CompanionState } from './companion/state.ts'
import type { TailscaleCheck, TailscaleProblem } from './tailnet/tailscale-check.ts'

type Told = CompanionState & {
  /** Why this computer can't be reached over Tailscale. */
  readonly tailscaleProblem?: TailscaleProblem
}
export type WaysIn = ReturnType<typeof createWaysIn>

/**
 * The switches of the ways in. Each counts at once, and the last click on it wins: asking Tailscale takes seconds, in which
 * the person may have thought better of it. All answer how the phone link stands then.
 */
export function createWaysIn({
  saved,
  state,
  turn,
  wake,
  changed,
  check,
  applyShare,
}: {
  saved: Pick<SettingsFile, 'read' | 'dismissNotice'>
  state: () => Promise<CompanionState>
  /** Turns one on or off for good. */
  turn: (way: Route, on: boolean, change?: RouteChange) => unknown
  /** Starts the phone link, if it sleeps and somebody could come by it now. */
  wake: () => Promise<unknown>
  /** One of those that aren't Tailscale's was turned on or off. */
  changed: (way: Route, on: boolean) => unknown
  check: () => Promise<TailscaleCheck>
  /** Brings what other computers see in line with the saved way. */
  applyShare: () => Promise<unknown>
}) {
  const tailscale = () => saved.read().routes.tailscale
  /** The last click on each switch of Tailscale's. */
  const clicks = { phones: 0, computers: 0 }
  function clickedSince(one: keyof typeof clicks) {
    const click = clicks[one]
    return () => clicks[one] !== click
  }

  /** Saves what becomes of Tailscale's answer, unless `isOver` by then. A problem changes nothing. */
  async function withName(isOver: () => boolean, change: () => RouteChange, then?: () => unknown): Promise<Told> {
    const found = await check()
    if (isOver()) return state()
    if (found.state !== 'ready') return { ...(await state()), tailscaleProblem: found.state }
    await turn('tailscale', true, { name: found.name, ...change() })
    await applyShare()
    await then?.()
    return state()
  }

  async function turnTailscale(on: boolean): Promise<Told> {
    clicks.phones += 1
    // From now on it is the person's own.
    if (on) return withName(clickedSince('phones'), () => ({ forShare: false }), wake)
    // Other computers come by it as well.
    clicks.computers += 1
    await turn('tailscale', false)
    await applyShare()
    return state()
  }

  return {
    /** Phones were turned off altogether: what Tailscale still says turns nothing on. */
    calledOff() {
      clicks.phones += 1
      clicks.computers += 1
    },
    async turn(way: unknown, on: boolean): Promise<Told> {
      if (!isRoute(way)) return state()
      if (way === 'tailscale') return turnTailscale(on)
      await turn(way, on)
      await changed(way, on)
      if (on) await wake()
      return state()
    },

    /** Whether the person's other computers may open this one. They need no phone link. */
    async turnComputers(on: boolean): Promise<Told> {
      clicks.computers += 1
      const isOver = clickedSince('computers')
      const { on: isOn, forShare } = tailscale()
      if (!isOn)
        return on ? withName(isOver, () => ({ computers: true, ...(!tailscale().on && { forShare: true }) })) : state()
      const mayGo = !on && forShare && !(await state().catch(() => undefined))?.devices?.length
      if (isOver()) return state()
      if (mayGo) await turn('tailscale', false)
      else await turn('tailscale', true, { computers: on })
      await applyShare()
      return state()
    },

    /** Asks Tailscale anew, as after the person has put something right there. */
    async checkAgain(): Promise<Told> {
      const isOff = () => !tailscale().on
      return isOff() ? state() : withName(isOff, () => ({}))
    },

    async dismissNotice(way: unknown): Promise<Told> {
      if (isRoute(way)) saved.dismissNotice(way)
      return state()
    },
  }
}
