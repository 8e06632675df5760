import type { Store } from './store.ts'

type Choice = 'all' | readonly string[]

/** The person's connection, and which bots may use which of its vaults and items. */
interface OnePassword {
  readonly id: 'connection'
  readonly token?: string | undefined
  readonly changedAt?: number | undefined
  readonly grants?: Readonly<Record<string, Choice>> | undefined
  readonly itemGrants?: Readonly<Record<string, Choice>> | undefined
}

export function createOnePassword(store: Store) {
  const kept = store.records<OnePassword>('1password')
  const get = (): OnePassword => kept.get('connection') ?? { id: 'connection' }
  return {
    get,
    set: (fields: Partial<OnePassword>) => kept.change('connection', fields) ?? kept.put({ ...get(), ...fields }),
  }
}
