import type { TailscaleCheck, TailscaleProblem } from './tailnet/tailscale-check.ts'

/** The way over Tailscale, as it is saved. */
export interface TailscaleWay {
  readonly on: boolean
  /** This computer's on its tailnet. */
  readonly name?: string | null
  /** The person's other computers may come by it, too. */
  readonly computers?: boolean
  /** Nobody turned it on but the switch for other computers, which may turn it off again. */
  readonly forShare?: boolean
}

/**
 * The switches of the ways in. Each counts at once, and the last click on it wins: asking Tailscale takes seconds, in which
 * the person may have thought better of it. All answer how the phone link stands then.
 */
export function createWaysIn<Way extends string, State extends { readonly devices?: readonly unknown[] | undefined }>({
  saved,
  isWay,
  state,
  wake,
  changed,
  check,
  applyShare,
}: {
  saved: {
    tailscale(): TailscaleWay
    remember(way: Way | 'tailscale', on: boolean, more?: Omit<TailscaleWay, 'on'>): unknown
    dismissNotice(way: Way | 'tailscale'): void
  }
  isWay: (name: string) => name is Way | 'tailscale'
  state: () => Promise<State>
  /** Starts the phone link, if it sleeps and somebody could come by it now. */
  wake: () => Promise<unknown>
  /** One of the others was turned on or off. */
  changed: (way: Way, on: boolean) => unknown
  check: () => Promise<TailscaleCheck>
  /** Brings what other computers see in line with the saved way. */
  applyShare: () => Promise<unknown>
}) {
  type Told = State & { readonly tailscaleProblem?: TailscaleProblem }
  /** The last click on each switch of Tailscale's. */
  const clicks = { phones: 0, computers: 0 }

  /** Saves what becomes of Tailscale's answer, unless `isOver` by then. A problem changes nothing. */
  async function withName(isOver: () => boolean, save: (name: string) => unknown, then?: () => unknown): Promise<Told> {
    const found = await check()
    if (isOver()) return state()
    if (found.state !== 'ready') return { ...(await state()), tailscaleProblem: found.state }
    await save(found.name)
    await applyShare()
    await then?.()
    return state()
  }
  const clickedSince = (one: keyof typeof clicks) => {
    const click = clicks[one]
    return () => clicks[one] !== click
  }

  async function turnTailscale(on: boolean): Promise<Told> {
    clicks.phones += 1
    const save = (name: string) => saved.remember('tailscale', true, { name, forShare: false })
    if (on) return withName(clickedSince('phones'), save, wake)
    // Other computers come by it as well.
    clicks.computers += 1
    await saved.remember('tailscale', false)
    await applyShare()
    return state()
  }

  return {
    turnTailscale,

    async turn(name: string, on: boolean): Promise<Told> {
      if (!isWay(name)) return state()
      if (name === 'tailscale') return turnTailscale(on)
      await saved.remember(name, on)
      await changed(name, on)
      if (on) await wake()
      return state()
    },

    /** Whether the person's other computers may open this one. They need no phone link. */
    async turnComputers(on: boolean): Promise<Told> {
      clicks.computers += 1
      const isOver = clickedSince('computers')
      const isOn = () => saved.tailscale().on
      if (on && !isOn())
        return withName(isOver, (name) =>
          saved.remember('tailscale', true, { name, computers: true, ...(!isOn() && { forShare: true }) }),
        )
      if (!isOn()) return state()
      const isOurs = !on && saved.tailscale().forShare === true
      const { devices = [] } = isOurs ? await state().catch((): Partial<State> => ({})) : {}
      if (isOver()) return state()
      if (isOurs && devices.length === 0) await saved.remember('tailscale', false)
      else await saved.remember('tailscale', true, { computers: on })
      await applyShare()
      return state()
    },

    /** Asks Tailscale anew, as after the person has put something right there. */
    async checkAgain(): Promise<Told> {
      const isOff = () => !saved.tailscale().on
      return isOff() ? state() : withName(isOff, (name) => saved.remember('tailscale', true, { name }))
    },

    async dismissNotice(name: string): Promise<State> {
      if (isWay(name)) saved.dismissNotice(name)
      return state()
    },
  }
}
