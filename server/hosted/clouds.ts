import type { Machine } from '../machine.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'
import type { Account } from './accounts.ts'

/** What the service itself keeps of a Cloud, once that differs from what its machine says. */
interface Kept {
  readonly id: string
  readonly name: string
  readonly kind: Machine['kind']
  readonly color: string | null
  /** One that has ended is held for its owner's export, until it is deleted. */
  readonly status: 'checkout' | 'setting_up' | 'ready' | 'ended' | 'deleted'
  /** Its machine's identity. A Cloud that is being bought has none yet. */
  readonly machine: string | null
  readonly tier?: string
  /** Its owner took it off their list. */
  readonly hidden?: boolean
}
export interface Cloud extends Omit<Kept, 'machine'> {
  readonly machine?: Machine | undefined
}

export interface Machines {
  all(): readonly Machine[]
  add(name: string, kind: Machine['kind']): Promise<Machine>
}

/** The Clouds that the service runs, and those that are on their way. */
export function openClouds({ store, random, machines }: { store: Store; random: Random; machines: Machines }) {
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

  function change(id: string, fields: Partial<Pick<Kept, 'color' | 'status' | 'hidden'>>) {
    const cloud = all().find((one) => one.id === id)
    return cloud && kept.put({ ...cloud, ...fields, machine: cloud.machine?.identity() ?? null })
  }

  return {
    /** What an account may open: all Clouds but those that were made for other people. */
    of({ email }: Pick<Account, 'email'>) {
      const there = all().filter(
        ({ status, hidden, machine }) => status !== 'deleted' && !hidden && (machine?.of?.includes(email) ?? true),
      )
      return { own: there.filter(({ kind }) => kind === 'cloud'), teams: there.filter(({ kind }) => kind === 'team') }
    },
    all,
    change,
    /** One that has no machine yet. */
    add: (about: Pick<Kept, 'name' | 'kind' | 'color' | 'status' | 'tier'>) =>
      kept.put({ id: random.id(), machine: null, ...about }),
    /** Gives it its machine. */
    async setUp(id: string) {
      const cloud = change(id, { status: 'setting_up' })
      const machine = cloud && (await machines.add(cloud.name, cloud.kind))
      if (machine) kept.change(id, { status: 'ready', machine: machine.identity() })
    },
  }
}
export type Clouds = ReturnType<typeof openClouds>

/** One Cloud's machine, as the service describes it beside an account. */
export function summaryOf({ status, machine }: Cloud) {
  if (!machine) return { state: 'setting_up', setup: { step: 'reserving' } }
  if (status !== 'ready') return { state: 'stopped', origin: machine.origin }
  const now = machine.power()
  const asleep = { asleep: 'asleep', waking: 'waking' } as const
  const state = asleep[now.state() as keyof typeof asleep] ?? 'awake'
  return { state: 'ready', origin: machine.origin, power: { state, since: now.since(), sleeps: true } }
}
