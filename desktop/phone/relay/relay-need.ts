/** As much of the phone link's state as tells who could use the relay. */
export interface RelayUsers {
  /** The companion runs. */
  readonly enabled?: boolean | undefined
  readonly error?: unknown
  readonly routes?: { readonly relay?: { readonly on?: boolean } | undefined } | undefined
  readonly devices?:
    | readonly {
        /** When it first came by the connection that only both ends can read. */
        readonly e2eAt?: unknown
        /** "local" for one that may only come from this network. */
        readonly routes?: unknown
      }[]
    | undefined
  readonly devicesUnreadable?: boolean | undefined
  /** A code is open. */
  readonly pairing?: unknown
}

/** Whether the companion runs, and may use the relay. */
export const usesRelay = (state: RelayUsers | undefined) => state?.enabled === true && state.routes?.relay?.on === true

/** Whether a phone may come by the relay now; nothing where that can't be told. */
export function relayNeed(state: RelayUsers | undefined): boolean | undefined {
  if (!state) return undefined
  if (!usesRelay(state)) return false
  if (state.error || state.devicesUnreadable || !state.devices) return undefined
  return Boolean(state.pairing) || state.devices.some(({ routes }) => routes !== 'local')
}

const MOST = 100

/** How many paired phones can use the relay, and how many need a newer app for it. Names nobody. */
export function deviceCounts({ devices = [] }: RelayUsers = {}) {
  const e2e = devices.filter(({ e2eAt }) => Number.isInteger(e2eAt)).length
  return { e2e: Math.min(e2e, MOST), legacy: Math.min(devices.length - e2e, MOST) }
}
