import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from './account-state.ts'
import { machineSetup } from './machine.ts'

/** Where My Cloud was when the account's word on it last counted. Kept in memory only. */
export interface RememberedCloudHome {
  readonly accountId: string
  readonly origin: string
}

/** After each new state of the account. A Cloud that is set up anew is forgotten, also at its old address. */
export function rememberedCloudHome(
  previous: RememberedCloudHome | undefined,
  { status, account, machine }: CloudAccountState,
): RememberedCloudHome | undefined {
  if (!account) return undefined
  if (status === 'connected' && (!machine || machine.status === 'provisioning')) return undefined
  if (status === 'connected' && machine?.origin) return { accountId: account.id, origin: machine.origin }
  return previous?.accountId === account.id ? previous : undefined
}

/** My Cloud's address: by the account's verified word, else as last known for the same account. */
export function myCloudOrigin({
  account,
  remembered,
  isRemoteClient,
}: {
  account:
    | { homeTarget(): { readonly origin: string } | undefined; state(): Pick<CloudAccountState, 'account'> }
    | undefined
  remembered: RememberedCloudHome | undefined
  /** This app only shows another computer. */
  isRemoteClient: () => boolean
}): string | undefined {
  if (isRemoteClient() || !account) return undefined
  const ready = account.homeTarget()?.origin
  if (ready) return ready
  return remembered && remembered.accountId === account.state().account?.id ? remembered.origin : undefined
}

const unreachableTexts = {
  host: 'native.cloud.unreachable.host',
  no_answer: 'native.cloud.unreachable.noAnswer',
} as const

/** Why a Cloud that should be there doesn't answer, by the service's own checks. */
export function cloudUnreachableCause(state: CloudAccountState | undefined, origin?: string) {
  const machine = state?.status === 'connected' ? state.machine : undefined
  return origin === undefined || machine?.origin === origin ? machine?.unreachable?.cause : undefined
}

export function cloudUnreachableText(
  state: CloudAccountState | undefined,
  origin?: string,
  t: NativeText = englishText.t,
): string | undefined {
  const cause = cloudUnreachableCause(state, origin)
  return cause && t(unreachableTexts[cause])
}

/** Only once the service says that it is ready: a name looked up too early stays unknown for minutes. */
export const readyCloudOrigin = (state: CloudAccountState | undefined): string | undefined =>
  state?.status === 'connected' && state.machine?.status === 'ready' ? state.machine.origin : undefined

/** As `machineSetup`, from the account. A payment that is still being linked counts: its machine comes next. */
export function cloudSetupOf(state: CloudAccountState | undefined): ReturnType<typeof machineSetup> {
  if (state?.status !== 'connected') return undefined
  if (state.machine) return machineSetup(state.machine)
  return state.purchase?.state === 'confirming' ? {} : undefined
}

const GIGABYTE = 1024 ** 3

/** What My Cloud's disk holds and may grow to; nothing without a paid plan, where today's space is all there is. */
export function cloudPlanDisk({ status, entitlement, machine }: CloudAccountState) {
  if (status !== 'connected' || entitlement?.plan !== 'pro' || !machine?.disk) return undefined
  const { gb, maxGb } = machine.disk
  return {
    volumeBytes: gb * GIGABYTE,
    maxBytes: maxGb * GIGABYTE,
    // Nobody is pointed at a larger plan than the top one.
    ...(entitlement.tier === 'max' && { largest: true as const }),
  }
}
