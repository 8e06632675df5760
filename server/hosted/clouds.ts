import type { Clock } from '../clock.ts'
import type { Machine } from '../machine.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'
import type { Account } from './accounts.ts'

const HELD_MS = 30 * 86_400_000

/** What the service itself keeps of a Cloud, once that differs from what its machine says. */
interface Kept {
  readonly id: string
  readonly name: string
  readonly kind: Machine['kind']
  readonly color: string | null
  /** One that has ended is held for its owner's export, until it is deleted. */
  readonly status: 'checkout' | 'setting_up' | 'ready' | 'payment_problem' | 'ended' | 'deleted'
  /** Its machine's identity. A Cloud that is being bought has none yet. */
  readonly machine: string | null
  readonly tier?: string
  /** Its owner took it off their list. */
  readonly hidden?: boolean
  /** The bots of its owner's computers may move there. */
  readonly moves?: boolean
  /** When one that has ended is deleted. */
  readonly heldUntil?: number
  /** What the service does to it now. */
  readonly operation?: object | undefined
  /** Of one that was bought: its buyer's address. */
  readonly of?: readonly string[] | undefined
}
export interface Cloud extends Omit<Kept, 'machine'> {
  readonly machine?: Machine | undefined
}

export interface Machines {
  all(): readonly Machine[]
  /** Under an id of its own, since people choose names. */
  add(about: Pick<Kept, 'id' | 'name' | 'kind' | 'of'>): Promise<Machine>
}

/** The Clouds that the service runs, and those that are on their way. */
export function openClouds({
  store,
  random,
  clock,
  machines,
}: {
  store: Store
  random: Random
  clock: Clock
  machines: Machines
}) {
  const kept = store.records<Kept>('cloud')
  const asMade = (machine: Machine): Kept => {
    const id = machine.identity()
    return { id, name: machine.name, kind: machine.kind, color: null, status: 'ready', machine: id }
  }

  function all(): Cloud[] {
    const records = kept.all()
    const running = machines.all().map((machine) => {
      const record = records.find((one) => one.machine === machine.identity()) ?? asMade(machine)
      return { ...record, machine }
    })
    const coming = records.filter((record) => record.machine === null)
    return [...running, ...coming.map((record) => ({ ...record, machine: undefined }))]
  }
  /** Of an account, whatever became of them. */
  const allOf = ({ email }: Pick<Account, 'email'>) =>
    all().filter(({ of, machine }) => (of ?? machine?.of)?.includes(email) ?? true)

  function change(id: string, fields: Partial<Omit<Kept, 'id' | 'machine'>>) {
    const cloud = all().find((one) => one.id === id)
    if (cloud) kept.put({ ...cloud, ...fields, machine: cloud.machine?.identity() ?? null })
    return cloud
  }

  /** Gives it its machine. */
  async function setUp(id: string) {
    const cloud = change(id, { status: 'setting_up' })
    const machine = cloud && (await machines.add(cloud))
    if (machine) kept.change(id, { status: 'ready', machine: machine.identity() })
  }

  return {
    /** What an account may open: all Clouds but those that were made for other people. */
    of(account: Pick<Account, 'email'>) {
      const there = allOf(account).filter(({ status, hidden }) => status !== 'deleted' && !hidden)
      return { own: there.filter(({ kind }) => kind === 'cloud'), teams: there.filter(({ kind }) => kind === 'team') }
    },
    all,
    allOf,
    change,
    /** It runs nothing any more, and its owner has a while to take home what is in it. */
    end(id: string) {
      change(id, { status: 'ended', heldUntil: clock.now() + HELD_MS })?.machine?.halt()
    },
    /** A payment for it was declined: it runs nothing until there is one. */
    stopForPayment(id: string) {
      change(id, { status: 'payment_problem' })?.machine?.halt()
    },
    /** Its owner pays again before it is deleted. */
    goOn(id: string) {
      change(id, { status: 'ready', heldUntil: undefined })?.machine?.goOn()
    },
    /** One that has no machine yet. */
    add: (about: Pick<Kept, 'name' | 'kind' | 'color' | 'status' | 'tier' | 'of'>) =>
      kept.put({ id: random.id(), machine: null, ...about }),
    setUp,
    /** Those that were bought run again on the next day, and one whose setup was cut off is set up. */
    async begin() {
      for (const cloud of kept.all()) {
        const isThere = machines.all().some((machine) => machine.identity() === cloud.machine)
        if (cloud.status === 'setting_up') await setUp(cloud.id)
        else if (cloud.of && cloud.machine && !isThere) {
          const machine = await machines.add(cloud)
          if (cloud.status !== 'ready') machine.halt()
        }
      }
    },
  }
}
export type Clouds = ReturnType<typeof openClouds>

/** One Cloud's machine, as the service describes it beside an account. */
export function summaryOf({ status, machine, moves, operation, heldUntil: until }: Cloud, account?: Account) {
  if (!machine) return { state: 'setting_up', setup: { step: 'reserving' } }
  if (status !== 'ready') {
    const hold = status === 'ended' && until ? { until, homecoming: account?.movedFrom?.[0] } : undefined
    return { state: status === 'payment_problem' ? status : 'stopped', origin: machine.origin, hold }
  }
  const now = machine.power()
  const asleep = { asleep: 'asleep', waking: 'waking' } as const
  const state = asleep[now.state() as keyof typeof asleep] ?? 'awake'
  return {
    state: 'ready',
    origin: machine.origin,
    moves,
    operation,
    power: { state, since: now.since(), sleeps: true },
  }
}
