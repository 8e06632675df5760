import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Machine } from '../../machine.ts'
import { newCode } from '../../place/sessions.ts'
import type { Account } from '../accounts.ts'
import type { Cloud } from '../clouds.ts'
import type { Hosted } from '../hosted.ts'

const MOST_CODES = 10
const SPAN_MS = 10 * 60_000
const TEAM_SESSION_MS = 60 * 60_000

/** Waking My Cloud, and codes that open a Cloud once. The Cloud in question learns of each before the computer does. */
export const rows: Rows<Hosted> = ({ accounts, clouds, clock, random }) => {
  const given = new Map<string, number[]>()

  function open(account: Account, cloud: Cloud | undefined) {
    if (!cloud) return refused(404, 'not_found')
    return cloud.machine && cloud.status === 'ready' ? admit(account, cloud.machine) : refused(409, 'not_running')
  }

  function admit(account: Account, machine: Machine) {
    const now = clock.now()
    const recent = (given.get(account.id) ?? []).filter((at) => at > now - SPAN_MS)
    const [first = now] = recent
    if (recent.length >= MOST_CODES) {
      return refused(429, 'rate_limited', {}, { 'retry-after': String(Math.ceil((first + SPAN_MS - now) / 1000)) })
    }
    given.set(account.id, [...recent, now])
    const code = machine.admit(newCode(random), machine.kind === 'team' ? { sessionMs: TEAM_SESSION_MS } : {})
    return { cloudContractVersion: 1, origin: machine.origin, code, expiresAt: now + SPAN_MS }
  }

  return [
    row({
      at: 'POST /api/cloud/desktop/pairing',
      who: ['device'],
      body: v.object({ cloudId: v.optional(v.string()) }),
      answer({ caller, body: { cloudId } }) {
        const account = accounts.ofDevice(caller)
        const { own } = clouds.of(account)
        return open(account, cloudId === undefined ? own[0] : own.find(({ id }) => id === cloudId))
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/teams/:id/pairing',
      who: ['device'],
      body: v.object({}),
      answer({ caller, path }) {
        const account = accounts.ofDevice(caller)
        return open(
          account,
          clouds.of(account).teams.find(({ id }) => id === path.id),
        )
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/wake',
      who: ['device'],
      body: v.object({}),
      answer({ caller }) {
        const [mine] = clouds.of(accounts.ofDevice(caller)).own
        if (!mine?.machine || mine.status !== 'ready') return refused(409, 'not_running')
        const power = mine.machine.power()
        void power.wake()
        return { state: power.state() === 'awake' ? 'awake' : 'waking' }
      },
    }),
    /** An ended Cloud starts once more, so that its owner can take home what is in it. */
    row({
      at: 'POST /api/cloud/desktop/export',
      who: ['device'],
      body: v.object({ installation: v.optional(v.string()) }),
      answer({ caller, body: { installation } }) {
        const account = accounts.ofDevice(caller)
        const [homecoming] = account.movedFrom ?? []
        if (homecoming && homecoming.installationId !== installation) return refused(403, 'other_computer')
        const gone = clouds
          .allOf(account)
          .filter(({ kind, status }) => kind === 'cloud' && ['ended', 'deleted'].includes(status))
        const held = gone.find(({ status }) => status === 'ended')
        if (!held?.machine) return gone.length ? refused(410, 'deleted') : refused(409, 'not_held')
        const power = held.machine.power()
        if (power.state() === 'awake') return admit(account, held.machine)
        void power.wake()
        return { cloudContractVersion: 1, state: 'starting' }
      },
    }),
  ]
}
