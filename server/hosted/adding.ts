import type { Account } from './accounts.ts'
import type { Cloud } from './clouds.ts'

const MOST_CLOUDS = 5
const MOST_ORGANIZATIONS = 3

interface Clouds {
  readonly own: readonly Cloud[]
  readonly teams: readonly Cloud[]
}

/** Why an account can't buy another Cloud now. */
export const cloudBlock = ({ own }: Clouds) =>
  own.some(({ status }) => status === 'checkout') ? 'checkout_open' : own.length >= MOST_CLOUDS ? 'cap' : undefined

/** Why an account can't add an organization now. */
export function organizationBlock({ plan }: Account, { teams }: Clouds) {
  if (!['team', 'business'].includes(plan?.tier ?? '')) return 'no_team_plan'
  return teams.length >= MOST_ORGANIZATIONS ? 'limit' : undefined
}

/** Both, as a session tells them. */
export function whatMayBeAdded(account: Account, clouds: Clouds) {
  const blocked = organizationBlock(account, clouds)
  const [first] = clouds.teams
  const full = cloudBlock(clouds) === 'cap'
  return {
    // An open checkout is for the purchase itself to tell, with its page.
    canAdd: !full,
    ...(full && { addBlocked: 'cap' }),
    ...(first &&
      blocked !== 'no_team_plan' && {
        organizations: {
          planCloudId: first.id,
          canAdd: !blocked,
          addBlocked: blocked,
          count: clouds.teams.length,
          max: MOST_ORGANIZATIONS,
        },
      }),
  }
}
