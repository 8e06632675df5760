import * as v from 'valibot'
import type { Clock } from './clock.ts'
import { digest } from './digest.ts'
import { refused } from './http.ts'
import type { Random } from './random.ts'

const SYMBOLS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const INTERVAL_S = 5

/** A computer that waits for somebody to approve it. */
interface Waiting {
  readonly userCode: string
  readonly name: string
  readonly platform: string
  readonly until: number
  answer?: { readonly email: string } | 'no'
}

export const deviceForm = v.object({
  deviceName: v.pipe(v.string(), v.minLength(1), v.maxLength(100)),
  platform: v.picklist(['darwin', 'win32', 'linux']),
})
/** On the page where somebody decides. Without an address, they refuse. */
export const decisionForm = { code: v.string(), email: v.optional(v.pipe(v.string(), v.email())) }

/** Codes that computers show, and with which people approve them. Kept in memory: after a restart, a computer asks anew. */
export function createDeviceCodes({ clock, random, lastS }: { clock: Clock; random: Random; lastS: number }) {
  const waiting = new Map<string, Waiting>()
  const symbols = (count: number) => Array.from({ length: count }, () => random.pick(SYMBOLS)).join('')
  const find = (code: string) =>
    [...waiting.values()].find(({ userCode, until }) => userCode === code && until > clock.now())

  return {
    /** `page` is where people approve it. */
    begin({ deviceName: name, platform }: v.InferOutput<typeof deviceForm>, page: string) {
      const deviceCode = random.secret()
      const userCode = `${symbols(5)}-${symbols(5)}`
      waiting.set(digest(deviceCode), { userCode, name, platform, until: clock.now() + lastS * 1000 })
      const verificationUriComplete = `${page}?code=${userCode}`
      return { deviceCode, userCode, verificationUriComplete, expiresIn: lastS, interval: INTERVAL_S }
    },
    /** The computer that asks and who approved it, or why it has to wait or to give up. */
    poll(deviceCode: string) {
      const id = digest(deviceCode)
      const found = waiting.get(id)
      if (!found) return refused(400, 'invalid_grant')
      if (found.until <= clock.now()) return refused(400, 'expired_token')
      if (!found.answer) return refused(400, 'authorization_pending')
      waiting.delete(id)
      if (found.answer === 'no') return refused(400, 'access_denied')
      return { ...found, email: found.answer.email }
    },
    /** What the page says of it. */
    shown(code: string) {
      const found = find(code)
      return found ? { name: found.name, platform: found.platform } : refused(404, 'not_found')
    },
    /** False for a code that is no longer good. */
    decide({ code, email }: { readonly code: string; readonly email?: string | undefined }): boolean {
      const found = find(code)
      if (!found || found.answer) return false
      found.answer = email ? { email } : 'no'
      return true
    },
  }
}
