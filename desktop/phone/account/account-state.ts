import { type WithoutMissing, withoutMissing } from '../../ground/forms.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'
import { companionTunnelRetired, isFlagged, storedAccount } from './account-fields.ts'
import { managedCompanionTunnelAccess } from './address-fields.ts'
import { ControlPlaneError, type Problem, sentenceOf } from './control-plane-error.ts'

/** How what carries the address's traffic is doing. */
export type ConnectorStatus = 'stopped' | 'unconfigured' | 'unavailable' | 'starting' | 'ready' | 'retrying'

/** What a page may know of the account: never a token, nor what the control plane calls a failure. */
export type CompanionAccountState = WithoutMissing<{
  readonly available: boolean
  readonly status: Status
  readonly problem: Problem | undefined
  /** No phone was seen for long, so the address was given back. It returns as soon as one is paired. */
  readonly paused: true | undefined
  /** Phones with old apps need a newer one, and to be paired anew. */
  readonly tunnelRetired: true | undefined
  readonly email: string | undefined
  readonly endpoint: string | undefined
  /** To the person. */
  readonly message: string | undefined
}>
type Status = 'signed-out' | 'connecting' | 'ready' | 'error'

/** What is going on, over what is stored. */
export interface Phase extends Telling {
  readonly status: Exclude<Status, 'ready'>
  readonly email: string
}

const LONGEST_MESSAGE = 280
export const unavailableSentence = sentenceOf(new ControlPlaneError('control_plane_unavailable'))

/** The first that fits counts. */
export function companionAccountState({
  isConfigured,
  isHealthy,
  document,
  phase,
  connector,
  isOn,
  onDemand,
}: {
  readonly isConfigured: boolean
  /** Whether the control plane answered when it was last asked. */
  readonly isHealthy: boolean
  readonly document: CredentialDocument
  readonly phase: Phase | undefined
  readonly connector: ConnectorStatus
  /** The phone link. */
  readonly isOn: boolean
  /** The address is there only while something needs it. */
  readonly onDemand: boolean
}): CompanionAccountState {
  const away = { message: unavailableSentence, problem: 'unreachable' } as const
  if (!isConfigured) return told({ status: 'signed-out', ...away, problem: 'unconfigured' }, { available: false })
  const account = storedAccount(document)
  const email = account?.email
  const endpoint = account && managedCompanionTunnelAccess(document)?.endpoint
  const known = {
    available: isHealthy || account !== undefined,
    paused: Boolean(account && !endpoint && isFlagged(document, 'paused')),
    tunnelRetired: companionTunnelRetired(document),
  }
  if (!isHealthy) return told({ status: account ? 'error' : 'signed-out', email, endpoint, ...away }, known)
  const isSettled = endpoint && connector === 'ready' && !isFlagged(document, 'signingOut')
  if (phase && !(isSettled && phase.status !== 'signed-out')) return told(phase, known)
  if (!account) return told({ status: 'signed-out' }, known)
  if (!endpoint && onDemand) return told({ status: 'ready', email }, known)
  if (!endpoint) {
    const message = 'This computer still needs a secure address. Try again; local pairing continues to work.'
    return told({ status: 'error', email, message, problem: 'address' }, known)
  }
  if (isOn && (connector === 'starting' || connector === 'retrying')) {
    const message = 'The secure connection is starting. Local pairing remains available.'
    return told({ status: 'connecting', email, endpoint, message }, known)
  }
  if (isOn && connector === 'unavailable') {
    const message = 'The secure connection needs attention. Local pairing still works.'
    return told({ status: 'error', email, endpoint, message, problem: 'address' }, known)
  }
  return told({ status: 'ready', email, endpoint }, known)
}

interface Telling {
  readonly status: Status
  readonly email?: string | undefined
  readonly endpoint?: string | undefined
  readonly message?: string
  readonly problem?: Problem
}

function told(
  { status, problem, email, endpoint, message = '' }: Telling,
  { available, paused, tunnelRetired }: { available: boolean; paused?: boolean; tunnelRetired?: boolean },
): CompanionAccountState {
  return withoutMissing({
    available,
    status,
    problem,
    paused: paused || undefined,
    tunnelRetired: tunnelRetired || undefined,
    email: email || undefined,
    endpoint,
    message: message.length <= LONGEST_MESSAGE && message ? message : undefined,
  })
}
