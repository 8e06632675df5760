import * as v from 'valibot'
import { type Asked, answered, type Rows, refused, row } from '../../http.ts'
import { mailCode } from '../../mail.ts'
import type { ControlPlane } from '../control-plane.ts'

const LASTS_MS = 600_000
const TRIES = 5

const email = v.pipe(v.string(), v.email())

/** Signing a person in with a code that comes by e-mail. */
export const rows: Rows<ControlPlane> = ({ people, clock, random, dataDir, origin }) => {
  /** By address: a new code takes the last one's place. */
  const codes = new Map<string, { readonly code: string; readonly until: number; wrong: number }>()
  /** No page elsewhere signs anybody in. */
  const isOwn = ({ headers }: Pick<Asked, 'headers'>) => headers.origin === origin()
  const strange = () => refused(403, 'forbidden')

  return [
    row({
      at: 'POST /api/auth/email-otp/send-verification-otp',
      who: 'anybody',
      body: v.strictObject({ email, type: v.literal('sign-in') }),
      answer({ body, ...asked }) {
        if (!isOwn(asked)) return strange()
        const code = mailCode(body.email, { dataDir, random })
        codes.set(body.email, { code, until: clock.now() + LASTS_MS, wrong: 0 })
        return { success: true }
      },
    }),
    row({
      at: 'POST /api/auth/sign-in/email-otp',
      who: 'anybody',
      body: v.strictObject({ email, otp: v.string(), name: v.string() }),
      answer({ body, ...asked }) {
        if (!isOwn(asked)) return strange()
        const sent = codes.get(body.email)
        if (!sent || sent.until <= clock.now() || sent.wrong >= TRIES) return refused(400, 'otp_expired')
        if (sent.code !== body.otp) {
          sent.wrong += 1
          return refused(400, 'invalid_otp')
        }
        codes.delete(body.email)
        const { person, token } = people.signIn(body.email)
        // The body's token is for its own pages alone.
        const user = { id: person.id, email: person.email, name: body.name }
        return answered({ token: random.secret(), user }, { headers: { 'set-auth-token': token } })
      },
    }),
    row({
      at: 'POST /api/auth/sign-out',
      who: ['account'],
      answer(asked) {
        if (!isOwn(asked)) return strange()
        people.signOut(asked.headers.authorization?.replace('Bearer ', '') ?? '')
        return { success: true }
      },
    }),
    row({ at: 'GET /v1/me', who: ['account'], answer: ({ caller }) => ({ user: people.get(caller.id) }) }),
  ]
}
