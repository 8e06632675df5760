import { type Clock, dayClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CredentialDocument, UpdateCredentials } from '../../this-computer/credentials/secure-credential-state.ts'
import { deviceCounts, type RelayUsers, relayNeed, usesRelay } from './relay-need.ts'
import { createRelayTokenService } from './relay-token.ts'
import {
  companionE2EMessage,
  createE2EIdentity,
  readE2EIdentity,
  type TransportKey,
  withE2EIdentity,
} from './transport-key.ts'

const LOOK_MS = 30_000

/**
 * Gives the companion what phones need to talk with it from anywhere, while nobody in between can read along: this
 * computer's key, and a token for the relay as long as a phone may use that.
 */
export function createCompanionE2E<State extends RelayUsers>({
  read,
  update,
  fetchGrant,
  companionState,
  post,
  onState = () => {},
  clock = dayClock,
  random,
  log,
}: {
  read: () => CredentialDocument
  update: UpdateCredentials
  /** Asks the control plane for a token. */
  fetchGrant: (devices: ReturnType<typeof deviceCounts>) => Promise<unknown>
  companionState: () => Promise<State>
  /** To the companion, if one runs. */
  post: (message: object) => void
  /** Hears each state that is read here, and nothing when that failed. */
  onState?: (state: State | undefined) => void
  clock?: Clock
  random?: () => number
  log: Log
}) {
  let key: TransportKey | undefined
  let making: Promise<unknown> | undefined
  let seen: State | undefined
  /** Set while a companion runs. */
  let callOff: (() => void) | undefined
  const tokens = createRelayTokenService({
    fetchGrant: () => fetchGrant(deviceCounts(seen)),
    async onGrant(grant) {
      if (grant && !(await ensureKey())) return
      // It may have been taken back meanwhile.
      if (savedKey() || tokens.grant()) post(companionE2EMessage(key, tokens.grant()))
    },
    clock,
    ...(random && { random }),
    log,
  })

  function savedKey(): TransportKey | undefined {
    key ??= readE2EIdentity(read())
    return key
  }

  /** Phones remember the first one: two grants in a row must not make two. */
  async function ensureKey() {
    if (savedKey()) return key
    making ??= update((credentials) =>
      readE2EIdentity(credentials) ? credentials : withE2EIdentity(credentials, createE2EIdentity()),
    )
      .then(
        () => log('e2e: connection key created'),
        (error) => log(`e2e: connection key unavailable: ${reasonOf(error)}`),
      )
      .finally(() => {
        making = undefined
      })
    await making
    return savedKey()
  }

  async function look() {
    const state = await companionState().catch(() => undefined)
    seen = state ?? seen
    onState(state)
    return state
  }

  /** Has a token at hand only while a phone may need it. */
  async function reconcile() {
    const need = relayNeed(await look())
    if (!callOff) return
    if (need) tokens.start()
    if (need === false) tokens.stop()
  }

  function lookLater() {
    callOff = clock.after(LOOK_MS, () => {
      lookLater()
      void reconcile()
    })
  }

  return {
    /** Phones can reach this computer through a relay from now on. */
    enabled: () => savedKey() !== undefined,
    relayToken: tokens.status,
    reconcile,
    /** For a companion that has just started. */
    message: () => (savedKey() ? companionE2EMessage(key, tokens.grant()) : undefined),

    /** A companion runs. */
    start() {
      if (!callOff) lookLater()
      return reconcile()
    },
    /** None runs any more. */
    stop() {
      callOff?.()
      callOff = undefined
      tokens.stop()
    },

    /** A phone is about to pair, or this computer has another sign-in: the token is there before anybody needs it. */
    async prime() {
      const state = await look()
      if (!callOff || !usesRelay(state) || state?.error) return
      if (tokens.isRunning()) tokens.refreshNow()
      else tokens.start()
    },
    /** This computer's sign-in at the control plane is another one, or is ending. */
    credentialChanged: tokens.refreshNow,
    tokenRejected: tokens.rejected,
    /** The computer slept: what the companion was connected to is long gone. */
    resumed() {
      post({ type: 'marlzelk:companion-e2e-redial' })
      tokens.refreshNow()
    },
  }
}
