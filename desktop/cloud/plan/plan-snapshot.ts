import { withoutMissing } from '../../ground/forms.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import type { TrialNotice } from './trial-notices.ts'

/** What pages may see of the plan: no account, no address, no id, no token. */
interface PlanSnapshot extends Pick<CloudAccountState, 'trial' | 'credit' | 'usage' | 'room' | 'renewal'> {
  readonly status: 'paid' | 'attention' | 'checking' | 'signin' | 'none'
  readonly tier?: string | undefined
  /** What the trial's popup has to say now. */
  readonly notice?: TrialNotice | undefined
  /** The Cloud sleeps when it is idle. */
  readonly sleeps?: true | undefined
}

/** For this computer's page and My Cloud's. Only the service's verified word shows more than the plan's name. */
export function planSnapshot(state: CloudAccountState | undefined, notice?: TrialNotice): PlanSnapshot {
  if (state?.status !== 'connected') return unverified(state)
  const { entitlement, trial, credit, machine, usage, room, renewal } = state
  const paid = entitlement?.plan === 'pro'
  return withoutMissing<PlanSnapshot>({
    status: !paid ? 'none' : entitlement.status === 'active' ? 'paid' : 'attention',
    tier: paid ? entitlement.tier : undefined,
    trial,
    credit,
    notice: trial && notice,
    sleeps: machine?.power?.sleeps,
    usage,
    room,
    renewal,
  })
}

function unverified(state: CloudAccountState | undefined): PlanSnapshot {
  const plan = state?.lastPlan
  if (state?.status === 'reauth-required') return { status: 'signin', ...(plan && { tier: plan.tier ?? 'pro' }) }
  return plan ? withoutMissing<PlanSnapshot>({ status: 'checking', tier: plan.tier }) : { status: 'none' }
}

/** For another Cloud of the person's own, which sees only itself. */
export const ownCloudSnapshot = ({ status, tier }: Pick<CloudListEntry, 'status' | 'tier'>): PlanSnapshot => ({
  status: ['ready', 'setting_up', 'offline'].includes(status) ? 'paid' : 'attention',
  ...(tier && { tier }),
})
