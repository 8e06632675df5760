import { type Clock, dayClock, every } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CredentialDocument, UpdateCredentials } from '../../this-computer/credentials/secure-credential-state.ts'
import { companionAccountCleanupPending, storedAccount } from '../account/account-fields.ts'
import type { ControlPlaneClient } from '../account/control-plane-client.ts'
import { ControlPlaneError } from '../account/control-plane-error.ts'
import type { LinkPart, Run } from '../link-parts.ts'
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

export interface Relay extends LinkPart {
  /** Looks anew whether anybody may come by a relay. */
  changed(): Promise<void>
  /** Whether phones can use a relay to reach this computer, now or later. */
  isCapable(): boolean
  /** A phone is about to pair, or this computer's sign-in is another one or over: what phones need is there in time. */
  prime(): Promise<void>
  /** The computer slept: what the companion was connected to is long gone. */
  resumed(): void
}

/**
 * Gives the companion what phones need to talk with it from anywhere, while nobody in between can read along: this
 * computer's key, and a token for the relay as long as a phone may use that.
 */
export function createRelay({
  read,
  update,
  client,
  appVersion,
  linkState,
  onState = () => {},
  clock = dayClock,
  random,
  log,
}: {
  read: () => CredentialDocument
  update: UpdateCredentials
  /** The control plane's, which gives out the tokens. */
  client: Pick<ControlPlaneClient, 'relayToken'> | undefined
  appVersion: string
  linkState: () => Promise<RelayUsers>
  /** Hears each state that is read here, and nothing when that failed. */
  onState?: (state: RelayUsers | undefined) => void
  clock?: Clock
  random?: () => number
  log: Log
}): Relay {
  let key: TransportKey | undefined
  let making: Promise<unknown> | undefined
  let seen: RelayUsers | undefined
  let run: Run | undefined
  let callOff = () => {}
  const tokens = createRelayTokenService({
    async fetchGrant() {
      const credentials = read()
      // Access from outside ends with a sign-out's first moment, whether or not the control plane has heard of it.
      const signedIn = companionAccountCleanupPending(credentials) ? undefined : storedAccount(credentials)
      if (!client || !signedIn?.installationCredential) throw new ControlPlaneError('signed_out')
      return client.relayToken(signedIn.installationCredential, { appVersion, devices: deviceCounts(seen) })
    },
    async onGrant(grant) {
      if (grant) await ensureKey()
      // The token may have been taken back meanwhile.
      if (savedKey()) run?.post(companionE2EMessage(key, tokens.grant()))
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
    if (savedKey()) return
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
  }

  async function look() {
    const state = await linkState().catch(() => undefined)
    seen = state ?? seen
    onState(state)
    return state
  }

  /** Has a token at hand only while a phone may need it. */
  async function reconcile() {
    const need = relayNeed(await look())
    if (!run) return
    if (need) tokens.start()
    if (need === false) tokens.stop()
  }

  return {
    name: 'relay',
    greeting: () => (savedKey() ? companionE2EMessage(key, tokens.grant()) : undefined),
    receive(message) {
      const isOurs = Object(message).type === 'marlzelk:companion-e2e-token-rejected'
      if (isOurs) tokens.rejected()
      return isOurs
    },
    started(begun) {
      run = begun
      callOff = every(clock, LOOK_MS, reconcile)
      return reconcile()
    },
    stopped() {
      run = undefined
      callOff()
      tokens.stop()
    },
    changed: reconcile,
    shown: () => ({ relayToken: tokens.status() }),

    isCapable: () => savedKey() !== undefined,
    async prime() {
      if (tokens.isRunning()) return tokens.refreshNow()
      const state = await look()
      if (run && usesRelay(state) && !state?.error) tokens.start()
    },
    resumed() {
      run?.post({ type: 'marlzelk:companion-e2e-redial' })
      tokens.refreshNow()
    },
  }
}
