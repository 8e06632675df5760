import { randomUUID } from 'node:crypto'
import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { CredentialDocument, UpdateCredentials } from '../../this-computer/credentials/secure-credential-state.ts'
import { clientInstanceId, storedAccount, withClientInstanceId } from './account-fields.ts'
import { type CompanionAccountState, type ConnectorStatus, companionAccountState, type Phase } from './account-state.ts'
import { managedCompanionTunnelAccess } from './address-fields.ts'
import type { AddressNeed } from './address-need.ts'
import type { ControlPlaneClient, InstallationKind } from './control-plane-client.ts'
import { ControlPlaneError, failureInLog, isRefused, problemOf, sentenceOf } from './control-plane-error.ts'
import { createHealth } from './control-plane-health.ts'

/** What a person asks for counts as a need for so long, and a code that they asked for as a sign-in under way. */
const REQUEST_WINDOW_MS = 3_600_000

/** Each look at the address counts there as use of it, and keeps one that nobody uses. */
const CHECKED_FOR_MS = 450_000

export interface AccountNeeds {
  readonly readCredentials: () => CredentialDocument
  readonly updateCredentials: UpdateCredentials
  /** How this computer introduces itself. */
  readonly identity: {
    readonly name: string
    readonly platform: string
    readonly appVersion?: string
    readonly kind?: InstallationKind
  }
  /** What carries the traffic of the address that is stored. */
  readonly connector: {
    /** Settles once it serves the address, or has failed to. */
    start(): Promise<ConnectorStatus>
    /** And tells phones of no address any more. */
    stop(): Promise<unknown>
    status(): ConnectorStatus
  }
  /** The phone link, in this launch. */
  readonly companionIsOn: () => boolean
  /** The address is there only while something needs it. Otherwise, always. */
  readonly onDemand?: boolean
  readonly managedEndpointNeeded?: () => Promise<AddressNeed>
  readonly relay?: {
    /** Whether phones can come by the relay. */
    capable(): boolean
    /** How many of them can't; null when it can't be told. */
    legacyDevices(): Promise<number | null>
  }
  /** The credential with which this computer signs is another one now, or is over. */
  readonly installationChanged?: () => void
  readonly clock?: Clock
  readonly random?: () => number
  readonly log: Log
}

/** What all that the account does has in common: what is stored, what is going on, and what a page is told of both. */
export function createAccountCore({
  client,
  clock = dayClock,
  random = Math.random,
  onDemand = false,
  managedEndpointNeeded = async () => null,
  relay = { capable: () => false, legacyDevices: async () => null },
  installationChanged = () => {},
  ...needs
}: AccountNeeds & { readonly client: ControlPlaneClient }) {
  const { readCredentials, updateCredentials, connector, companionIsOn, log } = needs
  const health = createHealth({ client, clock })
  let phase: Phase | undefined
  /** Of a code that was mailed, or wasn't taken. Work in the background doesn't hide it from who types the code. */
  let codePhase: { readonly at: number; readonly phase: Phase } | undefined
  let askedAt: number | undefined
  let checkedAt: number | undefined
  let isTurnedAway = false

  const core = {
    ...needs,
    client,
    clock,
    random,
    onDemand,
    managedEndpointNeeded,
    relay,
    installationChanged,
    health,
    account: () => storedAccount(readCredentials()),
    access: () => managedCompanionTunnelAccess(readCredentials()),

    state(): CompanionAccountState {
      const code = codePhase && isWithin(REQUEST_WINDOW_MS, codePhase.at, clock.now()) ? codePhase.phase : undefined
      return companionAccountState({
        isConfigured: true,
        isHealthy: health.isWell(),
        document: readCredentials(),
        phase: code ?? phase,
        connector: connector.status(),
        isOn: companionIsOn(),
        onDemand,
      })
    },
    show(next: Phase | undefined) {
      phase = next
    },
    showCode(next: Phase | undefined) {
      codePhase = next && { at: clock.now(), phase: next }
    },
    showsError: () => phase?.status === 'error',

    /** The person wants the address now. */
    asked() {
      askedAt = clock.now()
      codePhase = undefined
    },
    wasAsked: () => askedAt !== undefined && isWithin(REQUEST_WINDOW_MS, askedAt, clock.now()),

    /** The control plane has just said how the address is, or is about to. */
    checked() {
      checkedAt = clock.now()
    },
    isCheckDue: () => checkedAt === undefined || !isWithin(CHECKED_FOR_MS, checkedAt, clock.now()),

    /** The control plane no longer takes this sign-in: until the next one, nothing is asked there in the background. */
    isTurnedAway: () => isTurnedAway,
    letIn() {
      isTurnedAway = false
    },

    async requireHealth() {
      if (!(await health.ask())) throw new ControlPlaneError('control_plane_unavailable')
    },

    /** What the person reads of a failure. It is logged as well. */
    failure(error: unknown, email: string, status: Phase['status'] = 'error'): Phase {
      const isLocal = !(error instanceof ControlPlaneError)
      log(`companion account: setup failed ${isLocal ? 'on this computer ' : ''}${failureInLog(error)}`)
      return { status, email, message: sentenceOf(error), problem: problemOf(error) }
    },
    /** The same of work with a stored account, which may be signed out by that. */
    failed(error: unknown, email: string) {
      isTurnedAway = isRefused(error)
      phase = core.failure(error, email, isTurnedAway ? 'signed-out' : 'error')
    },

    /** By which the control plane knows this computer again. Made at its first use. */
    async clientInstanceId(): Promise<string> {
      const known = clientInstanceId(readCredentials())
      if (known) return known
      const made = randomUUID()
      await updateCredentials((document) => withClientInstanceId(document, made))
      return clientInstanceId(readCredentials()) ?? made
    },
  }
  return core
}
export type AccountCore = ReturnType<typeof createAccountCore>
