import { createHash } from 'node:crypto'
import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import type { Clock } from '../clock.ts'
import { digest } from '../digest.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

/** A computer of somebody who works for the organization. */
export interface Device {
  readonly id: string
  readonly email: string
  readonly name: string
  readonly platform: string
  readonly expiresAt: number
  /** Of the tokens that it and its bots' server sign with. */
  readonly digest: string
  readonly modelsDigest: string
  readonly revokedAt?: number
  /** What it said of itself last. */
  readonly appVersion?: string | undefined
  readonly policyVersion?: number | undefined
  /** What became of the packages there. */
  readonly packages?: readonly {
    readonly packageId: string
    readonly release: string
    readonly state: string
    readonly reason?: string | undefined
  }[]
}

const LASTS_MS = 30 * 86_400_000

/** With this, a computer's server uses the organization's models. It is the same each time that it is asked for. */
export const modelsToken = (token: string) =>
  TOKEN_PREFIXES.models + createHash('sha256').update(`models of ${token}`).digest('base64url')

/** The computers that are signed in with the organization. */
export function openDevices({ store, clock, random }: { store: Store; clock: Clock; random: Random }) {
  const devices = store.records<Device>('device')
  const isGood = ({ revokedAt, expiresAt }: Device) => revokedAt === undefined && expiresAt > clock.now()

  return {
    all: () => devices.all(),
    /** Those that are signed in now. */
    live: () => devices.all().filter(isGood),
    get(id = ''): Device {
      const device = devices.get(id)
      if (!device) throw new Error('no such computer is signed in')
      return device
    },
    signIn({ email, name, platform }: Pick<Device, 'email' | 'name' | 'platform'>) {
      const token = TOKEN_PREFIXES.organization + random.secret()
      const tokens = { digest: digest(token), modelsDigest: digest(modelsToken(token)) }
      const expiresAt = clock.now() + LASTS_MS
      return { token, device: devices.put({ id: random.id(), email, name, platform, expiresAt, ...tokens }) }
    },
    /** It said how it is. Asked to, its sign-in lasts as long again. */
    reported(id: string, about: Pick<Device, 'appVersion' | 'policyVersion' | 'packages'>, { renews = false } = {}) {
      return devices.change(id, { ...about, ...(renews && { expiresAt: clock.now() + LASTS_MS }) })
    },
    revoke: (id: string) => devices.change(id, { revokedAt: clock.now() }),
    /** Whose token this is, and whether only for models. Nothing when it is good no more. */
    signedBy(token: string) {
      const wanted = digest(token)
      const device = devices.all().find((one) => [one.digest, one.modelsDigest].includes(wanted) && isGood(one))
      return device && { id: device.id, forModels: device.modelsDigest === wanted }
    },
  }
}
export type Devices = ReturnType<typeof openDevices>
