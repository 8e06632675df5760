import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { cloudBlock, organizationBlock } from '../adding.ts'
import type { Hosted } from '../hosted.ts'

const name = v.pipe(v.string(), v.minLength(1), v.maxLength(40))
const color = v.optional(v.string())
const conflict = (addBlocked: string, more: object = {}) => refused(409, 'checkout_conflict', { addBlocked, ...more })

/** What an account does to its Clouds: buys another, adds an organization, gives one a colour, takes one off the list. */
export const rows: Rows<Hosted> = ({ accounts, clouds }) => {
  const checkoutUrl = (id: string) => `https://checkout.payments.example/pay/${id}`
  const listed = (caller: Parameters<typeof accounts.ofDevice>[0], id = '') => {
    const { own, teams } = clouds.of(accounts.ofDevice(caller))
    return [...own, ...teams].find((cloud) => cloud.id === id)
  }

  return [
    row({
      at: 'POST /api/cloud/desktop/clouds',
      who: ['device'],
      body: v.object({ tier: v.string(), interval: v.picklist(['month', 'year']), name, color, source: color }),
      answer({ caller, body: { tier, name, color = null } }) {
        const account = accounts.ofDevice(caller)
        const there = clouds.of(account)
        const blocked = cloudBlock(there)
        const open = there.own.find(({ status }) => status === 'checkout')
        if (blocked) return conflict(blocked, open && { checkoutUrl: checkoutUrl(open.id) })
        const { id } = clouds.add({ kind: 'cloud', status: 'checkout', tier, name, color, of: [account.email] })
        return { cloudContractVersion: 1, cloudId: id, checkoutUrl: checkoutUrl(id) }
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/organizations',
      who: ['device'],
      body: v.object({ name, color }),
      answer({ caller, body: { name, color = 'slate' } }) {
        const account = accounts.ofDevice(caller)
        const there = clouds.of(account)
        const addBlocked = organizationBlock(account, there)
        if (addBlocked) return refused(409, 'organization_unavailable', { addBlocked })
        if (there.teams.some((team) => team.name === name)) return refused(409, 'name_taken')
        const { id } = clouds.add({ kind: 'team', status: 'setting_up', name, color, of: [account.email] })
        void clouds.setUp(id)
        return { cloudContractVersion: 1, cloud: { id } }
      },
    }),
    row({
      at: 'PATCH /api/cloud/desktop/clouds/:id',
      who: ['device'],
      body: v.object({ color: v.nullable(v.string()) }),
      answer: ({ caller, path, body }) =>
        listed(caller, path.id) ? { ok: Boolean(clouds.change(path.id ?? '', body)) } : refused(403, 'forbidden'),
    }),
    row({
      at: 'POST /api/cloud/desktop/clouds/:id/hide',
      who: ['device'],
      body: v.object({}),
      answer({ caller, path }) {
        const cloud = listed(caller, path.id)
        if (!cloud) return refused(404, 'not_found')
        if (cloud.status !== 'ended') return refused(409, 'not_removable')
        return { ok: Boolean(clouds.change(cloud.id, { hidden: true })) }
      },
    }),
  ]
}
