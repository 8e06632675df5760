import type { Child } from '../../../platform/children.ts'
import { createBackoff, TOKEN_RETRY_MS } from '../../ground/backoff.ts'
import { type Clock, realClock } from '../../ground/clock.ts'

/** Where the server presents the token of a service that comes with the sign-in. */
export interface ServiceAccess {
  readonly url: string
  readonly token: string
}

/** What this area reads of the account's state. */
export interface SignInState {
  readonly status: string
  readonly checking?: boolean
  readonly deviceId?: unknown
  readonly entitlement?: { readonly plan?: string; readonly status?: string; readonly version?: unknown } | null
}

interface Cadence {
  readonly clock?: Clock
  readonly random?: () => number
}

interface SyncNeeds extends Cadence {
  /** Null when the service isn't offered to this sign-in. Fails when nobody can tell. */
  fetchAccess(): Promise<ServiceAccess | null>
  send(access: ServiceAccess | null, note?: { offered: false }): void
  /** The sign-in that may have the service, if it may. */
  device?(state: SignInState): string | undefined
}

const textId = ({ deviceId }: SignInState) => (typeof deviceId === 'string' ? deviceId : undefined)

const paidDevice = (state: SignInState) => {
  const { plan, status } = state.entitlement ?? {}
  return state.status === 'connected' && plan === 'pro' && status === 'active' ? textId(state) : undefined
}

/**
 * Keeps the local server in step with one service that a sign-in includes: asks once for its access, and takes that
 * back when the sign-in goes. An access or a "no" holds for a sign-in and its plan; only failures are asked again.
 */
export function createIncludedXSync({ fetchAccess, send, device = paidDevice, clock = realClock, random }: SyncNeeds) {
  const failing = createBackoff({ steps: TOKEN_RETRY_MS, now: clock.now, random })
  let held: { deviceId: string; access: ServiceAccess } | undefined
  /** The access of a sign-in that nobody can verify for the moment. */
  let parked: typeof held
  let refused: string | undefined
  let latest: SignInState | undefined
  let inflight: Promise<void> | undefined
  let failingKey: string | undefined
  let cancelRetry = () => {}
  let healthy = true

  const planKey = (state: SignInState) => JSON.stringify([device(state), state.entitlement?.version])
  const isStillWanted = (key: string) => latest !== undefined && planKey(latest) === key

  return {
    onState,
    /** The person looks at the app: a failing ask goes at once. */
    retryNow() {
      if (!failing.waiting()) return
      failing.ok()
      cancelRetry()
      if (latest) void onState(latest)
    },
    /** A new server holds nothing yet. */
    serverStarted() {
      if (held) send(held.access)
    },
  }

  async function onState(state: SignInState): Promise<void> {
    latest = state
    const verified = state.status === 'connected' && !state.checking
    if (verified && !healthy) failing.ok()
    healthy = verified

    const deviceId = device(state)
    if (!deviceId) return withdraw(state)
    const key = planKey(state)
    if (held?.deviceId === deviceId || refused === key) return
    if (parked?.deviceId === deviceId) {
      held = parked
      parked = undefined
      return send(held.access)
    }
    parked = undefined
    if (key !== failingKey) failing.ok()
    failingKey = key
    if (failing.waiting()) return
    if (inflight) return inflight

    inflight = ask(deviceId, key)
    await inflight
    inflight = undefined
    if (latest !== state && device(latest) && !isStillWanted(key)) await onState(latest)
  }

  function withdraw(state: SignInState) {
    const unavailable = state.status === 'unavailable' ? textId(state) : undefined
    if (held && held.deviceId === unavailable) parked = held
    else if (parked?.deviceId !== unavailable) parked = undefined
    if (!held && !refused) return
    held = refused = undefined
    send(null)
  }

  async function ask(deviceId: string, key: string) {
    try {
      const access = await fetchAccess()
      failing.ok()
      if (!isStillWanted(key)) return
      held = access ? { deviceId, access } : undefined
      refused = access ? undefined : key
      if (access) send(access)
      else send(null, { offered: false })
    } catch (error) {
      if (!isStillWanted(key)) return
      if (held) {
        held = undefined // Another sign-in's: the server must not keep it.
        send(null)
      }
      cancelRetry()
      cancelRetry = clock.after(Math.max(1, failing.failed(error) - clock.now()), () => latest && onState(latest))
    }
  }
}

export interface IncludedServiceNeeds<Account> extends Cadence {
  account(): Account | undefined
  /** The ready child. */
  server(): Child | undefined
  log(line: string): void
}

/** Posts a service's access to the server; without one, the access goes out when a server is ready. */
export function postAccess(
  { server, log }: Pick<IncludedServiceNeeds<never>, 'server' | 'log'>,
  { type, name }: { type: string; name: string },
): SyncNeeds['send'] {
  return (access, note) => {
    try {
      server()?.post({ type, access, ...note })
    } catch (error) {
      log(`${name} access sync failed: ${(error as Error).message}`)
    }
  }
}

/** X research through the hosted relay: for sign-ins on an active paid plan. */
export function createDesktopIncludedX({
  account,
  server,
  log,
  ...cadence
}: IncludedServiceNeeds<{ xResearchAccess(): Promise<ServiceAccess | null> }>) {
  return createIncludedXSync({
    fetchAccess: async () => (await account()?.xResearchAccess()) ?? null,
    send: postAccess({ server, log }, { type: 'marlzelk:included-x', name: 'X research' }),
    ...cadence,
  })
}
