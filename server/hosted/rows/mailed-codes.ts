import * as v from 'valibot'
import { digest } from '../../digest.ts'
import { type Rows, refused, row } from '../../http.ts'
import { mailCode } from '../../mail.ts'
import { identityOf } from '../accounts.ts'
import type { Hosted } from '../hosted.ts'

const LASTS_S = 600
const TRIES = 5

interface Attempt {
  readonly email: string
  readonly name: string
  readonly platform: string
  readonly code: string
  readonly until: number
  wrong: number
}

/** Signing a computer in with a code that comes by e-mail. */
export const rows: Rows<Hosted> = ({ accounts, clock, random, dataDir }) => {
  const attempts = new Map<string, Attempt>()

  return [
    row({
      at: 'POST /api/cloud/app/sign-in/start',
      who: 'anybody',
      body: v.strictObject({
        email: v.pipe(v.string(), v.email()),
        deviceName: v.pipe(v.string(), v.minLength(1), v.maxLength(100)),
        platform: v.picklist(['darwin', 'win32', 'linux']),
        appVersion: v.string(),
      }),
      answer({ body: { email, deviceName: name, platform } }) {
        const attempt = random.secret()
        const code = mailCode(email, { dataDir, random })
        attempts.set(digest(attempt), { email, name, platform, code, until: clock.now() + LASTS_S * 1000, wrong: 0 })
        return { cloudContractVersion: 1, attempt, expiresIn: LASTS_S, resendAfter: 30, signupOpen: true }
      },
    }),
    row({
      at: 'POST /api/cloud/app/sign-in/verify',
      who: 'anybody',
      body: v.strictObject({ attempt: v.string(), code: v.string() }),
      answer({ body }) {
        const id = digest(body.attempt)
        const attempt = attempts.get(id)
        if (!attempt || attempt.until <= clock.now() || attempt.wrong >= TRIES) return refused(410, 'expired')
        if (attempt.code !== body.code) {
          attempt.wrong += 1
          return refused(400, 'invalid_code')
        }
        attempts.delete(id)
        const account = accounts.of(attempt.email)
        const { token, device } = accounts.signIn(account, attempt)
        return { ...identityOf(account, device), accessToken: token }
      },
    }),
  ]
}
