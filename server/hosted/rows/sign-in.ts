import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { digest, identityOf } from '../accounts.ts'
import type { Hosted } from '../hosted.ts'

const SYMBOLS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const WAIT_S = 900
const INTERVAL_S = 5

/** A computer that waits for somebody to approve it. Kept in memory: after a restart it asks anew. */
interface Waiting {
  readonly userCode: string
  readonly name: string
  readonly platform: string
  readonly until: number
  answer?: { readonly email: string } | 'no'
}

const desktop = v.object({
  deviceName: v.pipe(v.string(), v.minLength(1), v.maxLength(100)),
  platform: v.picklist(['darwin', 'win32', 'linux']),
  appVersion: v.optional(v.string()),
})
const decision = v.object({
  code: v.string(),
  email: v.optional(v.pipe(v.string(), v.email())),
  /** A plan to buy next, as the app's address has it. */
  plan: v.optional(v.string()),
  src: v.optional(v.string()),
})

/** Signing a computer in: it shows a code, and a person who is signed in here approves it in their browser. */
export const rows: Rows<Hosted> = ({ accounts, checkouts, clock, random, origin }) => {
  const waiting = new Map<string, Waiting>()
  const symbols = (count: number) => Array.from({ length: count }, () => random.pick(SYMBOLS)).join('')
  const byUserCode = (code: string) =>
    [...waiting.values()].find(({ userCode, until }) => userCode === code && until > clock.now())

  return [
    row({
      at: 'POST /api/cloud/desktop/authorize',
      who: 'anybody',
      body: desktop,
      answer({ body: { deviceName: name, platform } }) {
        const deviceCode = random.secret()
        const userCode = `${symbols(5)}-${symbols(5)}`
        waiting.set(digest(deviceCode), { userCode, name, platform, until: clock.now() + WAIT_S * 1000 })
        return {
          cloudContractVersion: 1,
          deviceCode,
          userCode,
          verificationUriComplete: `${origin()}/cloud/desktop?code=${userCode}`,
          expiresIn: WAIT_S,
          interval: INTERVAL_S,
        }
      },
    }),
    row({
      at: 'POST /api/cloud/desktop/token',
      who: 'anybody',
      body: v.object({ deviceCode: v.string() }),
      answer({ body }) {
        const id = digest(body.deviceCode)
        const found = waiting.get(id)
        if (!found) return refused(400, 'invalid_grant')
        if (found.until <= clock.now()) return refused(400, 'expired_token')
        if (!found.answer) return refused(400, 'authorization_pending')
        waiting.delete(id)
        if (found.answer === 'no') return refused(400, 'access_denied')
        const account = accounts.of(found.answer.email)
        const { token, device } = accounts.signIn(account, found)
        return { ...identityOf(account, device), accessToken: token }
      },
    }),
    row({
      at: 'GET /cloud/desktop/device',
      who: 'anybody',
      answer({ query }) {
        const found = byUserCode(query.get('code') ?? '')
        return found ? { name: found.name, platform: found.platform } : refused(404, 'not_found')
      },
    }),
    /** Without an address, the person refuses. */
    row({
      at: 'POST /cloud/desktop/device',
      who: 'anybody',
      body: decision,
      answer({ body: { code, email, plan, src = '' } }) {
        const found = byUserCode(code)
        if (!found || found.answer) return refused(404, 'not_found')
        found.answer = email ? { email } : 'no'
        const account = email && plan ? accounts.of(email) : undefined
        if (account && plan && !accounts.pays(account)) checkouts.start(account, { plan, source: src })
        return {}
      },
    }),
  ]
}
