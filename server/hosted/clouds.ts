import type { Machine } from '../machine.ts'
import type { Account } from './accounts.ts'
import type { Hosted } from './hosted.ts'

/** The Clouds that an account may open. In a world of its own, whoever signs in owns all of them. */
export const cloudsOf = ({ machines }: Pick<Hosted, 'machines'>, _account: Account) => {
  const all = machines.all()
  return { own: all.filter(({ kind }) => kind === 'cloud'), teams: all.filter(({ kind }) => kind === 'team') }
}

/** One Cloud's machine, as the service describes it beside an account. */
export function summaryOf({ origin, power }: Machine) {
  const now = power()
  const asleep = { asleep: 'asleep', waking: 'waking' } as const
  const state = asleep[now.state() as keyof typeof asleep] ?? 'awake'
  return { state: 'ready', origin, power: { state, since: now.since(), sleeps: true } }
}
