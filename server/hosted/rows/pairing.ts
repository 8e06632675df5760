import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Machine } from '../../machine.ts'
import { newCode } from '../../place/sessions.ts'
import { cloudsOf } from '../clouds.ts'
import type { Hosted } from '../hosted.ts'

const MOST_CODES = 10
const SPAN_MS = 10 * 60_000
const TEAM_SESSION_MS = 60 * 60_000

/** Codes that open a Cloud once. The Cloud in question learns of each before the computer does. */
export const rows: Rows<Hosted> = (hosted) => {
  const given = new Map<string, number[]>()

  function admit(caller: string, find: (clouds: ReturnType<typeof cloudsOf>) => Machine | undefined) {
    const { accounts, clock, random } = hosted
    const account = accounts.get(accounts.device(caller)?.accountId ?? '')
    const machine = account && find(cloudsOf(hosted, account))
    if (!machine) return refused(404, 'not_found')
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
      answer: ({ caller, body: { cloudId } }) =>
        admit(caller.id ?? '', ({ own }) =>
          cloudId === undefined ? own[0] : own.find((cloud) => cloud.identity() === cloudId),
        ),
    }),
    row({
      at: 'POST /api/cloud/desktop/teams/:id/pairing',
      who: ['device'],
      body: v.object({}),
      answer: ({ caller, path }) =>
        admit(caller.id ?? '', ({ teams }) => teams.find((cloud) => cloud.identity() === path.id)),
    }),
  ]
}
