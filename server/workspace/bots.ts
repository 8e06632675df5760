import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'
import type { Store } from './store.ts'

/** Everything else that a bot has, such as its look and its tools, is kept and given back as it came. */
export interface Bot {
  readonly id: string
  /** Its own chat. */
  readonly threadId: string
  readonly name: string
  readonly createdAt: number
  readonly [field: string]: unknown
}

const MOST_BOTS = 50
export const BOTS_FILE = 'bots.json'

export function createBots({
  store,
  dataDir,
  now,
  newId,
}: {
  store: Store
  dataDir: string
  now(): number
  newId(): string
}) {
  const bots = store.records<Bot>('bot')
  /** For the desktop, which looks into the folder while no server runs on it. */
  const listed = <Changed extends Bot | boolean | undefined>(changed: Changed): Changed => {
    replaceFile(join(dataDir, BOTS_FILE), JSON.stringify(bots.all()))
    return changed
  }

  return {
    get: bots.get,
    all: bots.all,
    full: () => bots.all().length >= MOST_BOTS,
    /** Taken by its id: one that is there stays as it is. */
    add: ({ id = newId(), threadId = newId(), ...fields }: Partial<Bot> & { readonly name: string }): Bot =>
      bots.get(id) ?? listed(bots.put({ ...fields, id, threadId, createdAt: now() })),
    remove: (id: string) => bots.remove(id) && listed(true),
    /** Null takes a field away. */
    change: (id: string, fields: Readonly<Record<string, unknown>>) =>
      listed(
        bots.change(id, Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, value ?? undefined]))),
      ),
  }
}
export type Bots = ReturnType<typeof createBots>
