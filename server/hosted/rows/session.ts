import { type Rows, refused, row } from '../../http.ts'
import { identityOf } from '../accounts.ts'
import { whatMayBeAdded } from '../adding.ts'
import { summaryOf } from '../clouds.ts'
import type { Hosted } from '../hosted.ts'
import { offerTo, renewalOf, usageOf } from '../plans.ts'

/** What a signed-in computer learns of its account. */
export const rows: Rows<Hosted> = (hosted) => [
  row({
    at: 'GET /api/cloud/desktop/session',
    who: ['device'],
    answer({ caller }) {
      const device = hosted.accounts.device(caller.id ?? '')
      const account = device && hosted.accounts.get(device.accountId)
      if (!account) return refused(401, 'invalid_token')
      const { own, teams } = hosted.clouds.of(account)
      const [mine] = own
      const active = hosted.accounts.pays(account)
      return {
        ...identityOf(account, device),
        entitlement: {
          plan: active ? 'pro' : 'free',
          ...(active && { tier: account.plan?.tier }),
          status: active ? 'active' : 'inactive',
          expiresAt: active ? account.plan?.until : null,
          version: account.version,
        },
        offer: active ? undefined : offerTo(account, hosted.checkouts.get(account.id)),
        cloud: mine && { ...summaryOf(mine, account), usage: active ? usageOf(account) : undefined },
        teams: teams.map((team) => ({
          id: team.id,
          name: team.name,
          role: 'owner',
          machine: summaryOf(team),
        })),
        // Who was invited and has nothing of their own begins in their team.
        landing: !mine && teams[0] ? { teamId: teams[0].id } : undefined,
        clouds: [...own, ...teams].map((cloud) => ({
          id: cloud.id,
          name: cloud.name,
          color: cloud.color,
          role: 'owner',
          tier: cloud.tier ?? account.plan?.tier ?? null,
          runsOn: 'cloud',
          status: cloud.status,
          origin: cloud.machine?.origin ?? null,
          teamId: cloud.kind === 'team' ? cloud.id : null,
          primary: cloud === mine,
          deleteAfter: cloud.heldUntil,
          removable: cloud.status === 'ended',
          ...(cloud === mine && active && renewalOf(account)),
        })),
        ...whatMayBeAdded(account, { own, teams }),
      }
    },
  }),
  row({
    at: 'DELETE /api/cloud/desktop/session',
    who: ['device'],
    answer({ caller }) {
      hosted.accounts.endDevice(caller.id ?? '')
      return {}
    },
  }),
]
