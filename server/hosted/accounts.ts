import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import type { Clock } from '../clock.ts'
import { digest } from '../digest.ts'
import type { Caller } from '../incoming.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

interface Plan {
  readonly tier: string
  readonly until: number
  /** It ends then, and isn't paid for again. */
  readonly cancelled?: boolean
}

interface MovedComputer {
  readonly installationId: string
  readonly name: string
}

export interface Account {
  readonly id: string
  readonly email: string
  /** The plan that it pays for; none on the free one. */
  readonly plan?: Plan | undefined
  /** Each change of the plan counts one up. */
  readonly version: number
  /** The computers whose bots moved to My Cloud. What an ended Cloud holds comes home to the first. */
  readonly movedFrom?: readonly MovedComputer[] | undefined
}

/** Kept by the digests of their tokens. */
interface Device {
  readonly id: string
  readonly digest: string
  readonly accountId: string
  readonly name: string
  readonly platform: string
  readonly expiresAt: number
  /** Its sign-in was ended, by itself or by its owner. */
  readonly ended?: true
}

const DEVICE_LASTS_MS = 90 * 86_400_000

/** The people that the hosted service knows, and the computers that act for them. */
export function openAccounts({ store, clock, random }: { store: Store; clock: Clock; random: Random }) {
  const accounts = store.records<Account>('account')
  const devices = store.records<Device>('device')

  return {
    get: accounts.get,
    /** The account of an e-mail address, made on first use. */
    of(email: string): Account {
      const address = email.trim().toLowerCase()
      const known = accounts.all().find((account) => account.email === address)
      return known ?? accounts.put({ id: random.id(), email: address, version: 0 })
    },
    setPlan(id: string, plan: Plan | undefined) {
      accounts.change(id, { plan, version: (accounts.get(id)?.version ?? 0) + 1 })
    },
    /** Whether its plan is paid for now. */
    pays: ({ plan }: Account) => plan !== undefined && plan.until > clock.now(),
    setMovedFrom: (id: string, movedFrom: readonly MovedComputer[]) => accounts.change(id, { movedFrom }),
    signIn(account: Account, { name, platform }: Pick<Device, 'name' | 'platform'>) {
      const token = TOKEN_PREFIXES.device + random.secret()
      const expiresAt = clock.now() + DEVICE_LASTS_MS
      const id = random.id()
      const device = { id, digest: digest(token), accountId: account.id, name, platform, expiresAt }
      return { token, device: devices.put(device) }
    },
    device: devices.get,
    endDevice: (id: string) => devices.change(id, { ended: true }),
    /** All sign-ins so far, in their order: whose each is, and whether its token is still good. */
    signIns: () =>
      devices.all().map(({ accountId, ended, expiresAt }) => {
        const email = accounts.get(accountId)?.email
        return `${email} ${ended || expiresAt <= clock.now() ? 'ended' : 'live'}`
      }),
    /** The device of a token; nothing when its sign-in is over. */
    deviceOf(token: string): Device | undefined {
      const wanted = digest(token)
      return devices.all().find((one) => one.digest === wanted && !one.ended && one.expiresAt > clock.now())
    },
    /** The account in whose name a signed-in computer asks. */
    ofDevice({ id = '' }: Caller): Account {
      const account = accounts.get(devices.get(id)?.accountId ?? '')
      if (!account) throw new Error('a computer is signed in to no account')
      return account
    },
  }
}
export type Accounts = ReturnType<typeof openAccounts>

/** Who signed in, as the service says it with each sign-in and each session. */
export const identityOf = (account: Account, device: Device) => ({
  cloudContractVersion: 1,
  expiresAt: device.expiresAt,
  device: { id: device.id },
  account: { id: account.id, email: account.email },
})
