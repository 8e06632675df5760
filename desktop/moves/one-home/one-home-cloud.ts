import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { myCloudOf } from '../../cloud/clouds/cloud-places.ts'
import type { CloudMachineStatus } from '../../cloud/clouds/machine.ts'
import { hasTeamPlan } from '../../cloud/clouds/team-plan.ts'
import type { OneHomeCloud } from './needs.ts'

const RUN_NOTHING: readonly CloudMachineStatus[] = ['stopped', 'payment-problem']

/** My Cloud as a move sees it. Only what the service said of this sign-in just now counts. */
export function oneHomeCloud(state: CloudAccountState | undefined): OneHomeCloud | null {
  if (!state?.account?.id) return null
  const { entitlement, trial, deviceId } = state
  const verified = state.status === 'connected'
  const machine = verified ? state.machine : undefined
  const { origin = null, id, formerOrigins = [] } = myCloudOf(state) ?? {}
  const onTrial = trial?.state === 'active' || trial?.state === 'ending'
  return {
    origin,
    machine: origin,
    account: state.account.id,
    ...(id !== undefined && { id }),
    ...(formerOrigins.length > 0 && { formerOrigins }),
    ready: machine?.status === 'ready' && origin !== null,
    moves: machine?.moves === true,
    // One that only stopped can start again.
    ended: machine?.hold !== undefined,
    ...(machine && RUN_NOTHING.includes(machine.status) && { stopped: true }),
    paid: verified && entitlement?.status === 'active' && !onTrial && !hasTeamPlan(state),
    ...(machine?.hold?.homecoming && { homecoming: machine.hold.homecoming }),
    ...(verified && deviceId && { signIn: deviceId }),
    verified,
  }
}
