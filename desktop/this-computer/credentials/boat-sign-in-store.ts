import * as v from 'valibot'
import type { PrivateReceiver } from '../server-child/private-port.ts'
import type { CredentialDocument, UpdateCredentials } from './secure-credential-state.ts'

export const BOAT_SIGN_IN_CREDENTIAL = 'boatSignIn'

const common = {
  type: v.literal('marlzelk:boat-sign-in-store'),
  requestId: v.pipe(v.string(), v.regex(/^[\w-]{1,80}$/)),
}
const request = v.variant('op', [
  v.object({ ...common, op: v.literal('read') }),
  v.object({
    ...common,
    op: v.literal('write'),
    /** Opaque to the desktop; null forgets the connection. */
    value: v.nullable(v.pipe(v.string(), v.minLength(1), v.maxBytes(16_384))),
  }),
])

/** Keeps the server's "Sign in with Boat" connection among the person's keys, and reads it back for the server. */
export function createBoatSignInStore({
  packaged,
  read,
  update,
  log,
}: {
  /** A server in development keeps the connection in a file of its own. */
  readonly packaged: boolean
  readonly read: () => CredentialDocument
  readonly update: UpdateCredentials
  readonly log: (line: string) => void
}): PrivateReceiver {
  return {
    name: 'Boat sign-in',
    receive(child, message) {
      const asked = decodeBoatSignInStoreRequest(message)
      if (!asked) return false
      void answer(asked).then((result) => {
        try {
          child.post({ type: 'marlzelk:boat-sign-in-store-result', requestId: asked.requestId, ...result })
        } catch (error) {
          log(`boat sign-in result failed: ${(error as Error).message}`)
        }
      })
      return true
    },
  }

  async function answer(asked: v.InferOutput<typeof request>) {
    if (!packaged) return { ok: false }
    try {
      if (asked.op === 'read') {
        const kept = read()[BOAT_SIGN_IN_CREDENTIAL]
        return { ok: true, value: typeof kept === 'string' && kept ? kept : null }
      }
      await update(({ [BOAT_SIGN_IN_CREDENTIAL]: _, ...rest }) =>
        asked.value === null ? rest : { ...rest, [BOAT_SIGN_IN_CREDENTIAL]: asked.value },
      )
      return { ok: true }
    } catch (error) {
      log(`boat sign-in ${asked.op} failed: ${(error as Error).message}`)
      return { ok: false }
    }
  }
}

/** Null for a message of any other kind. It may come in an envelope. */
function decodeBoatSignInStoreRequest(message: unknown) {
  const read = v.safeParse(request, (message as { data?: unknown } | undefined)?.data ?? message)
  return read.success ? read.output : null
}
