import type { NativeText } from '../../ground/words/native-text.ts'
import type { AccountChannel } from '../cloud-account/cloud-account.ts'

/** By which this computer's own page opens My Cloud, or a team's. */
export const openingChannels = ({
  connectCloud,
  openTeam,
  t,
}: {
  /** Both count as clicks on the place. */
  connectCloud: (open?: 'phone') => Promise<unknown>
  openTeam: (team: { readonly id: string; readonly name: string }) => Promise<unknown>
  t: NativeText
}): Readonly<Record<string, AccountChannel>> => ({
  async 'cloud-account:connectHome'(account) {
    await connectCloud()
    return account.state()
  },
  /** In My Cloud's settings, where a phone is paired. */
  async 'cloud-account:connectHomeForPhone'(account) {
    await connectCloud('phone')
    return account.state()
  },
  /** The page says only which team: its name and address are the service's word. */
  async 'cloud-account:openTeam'(account, _, id) {
    const { status, teams = [] } = account.state()
    const team = status === 'connected' ? teams.find((one) => one.id === id) : undefined
    if (!team) throw new Error(t('native.cloud.notInTeam'))
    await openTeam({ id: team.id, name: team.name })
  },
})
