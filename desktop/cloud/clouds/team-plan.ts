import type { CloudAccountState } from './account-state.ts'
import type { CloudMachine, CloudTeam } from './machine.ts'

/** The plans that run a team's Cloud. */
const TEAM_TIERS = ['team', 'business']

/** Whether the account pays for a team's Cloud in place of a My Cloud of its own. */
export const hasTeamPlan = ({ status, machine, entitlement }: CloudAccountState): boolean =>
  status === 'connected' && !machine && entitlement?.plan === 'pro' && TEAM_TIERS.includes(entitlement.tier ?? '')

/** The team whose Cloud that is: the one that this account owns, else the first one. */
function planTeam(state: CloudAccountState): CloudTeam | undefined {
  const { teams = [] } = state
  return hasTeamPlan(state) ? (teams.find(({ role }) => role === 'owner') ?? teams[0]) : undefined
}

/** The machine that the plan pays for. */
export const planMachine = (state: CloudAccountState): CloudMachine | null | undefined =>
  hasTeamPlan(state) ? planTeam(state)?.machine : state.machine
