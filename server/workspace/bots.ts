import { join } from 'node:path'
import { jsonFile, replaceFile } from '../../desktop/ground/json-file.ts'
import type { Store } from './store.ts'
import { isUsable } from './usable.ts'

/** Everything else that a bot has, such as its look and its tools, is kept and given back as it came. */
export interface Bot {
  readonly id: string
  /** Its own chat. */
  readonly threadId: string
  readonly name: string
  readonly createdAt: number
  readonly [field: string]: unknown
}

export const MOST_BOTS = 50
/** Lists have all bots whole, and no app reads one of more than 64 MB. */
const MOST_BYTES = 2 ** 20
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
  const known = bots.all()
  // The list still has those that a damaged disk has lost.
  if (store.damagedFile())
    for (const bot of readList(join(dataDir, BOTS_FILE))) if (!known.some(({ id }) => id === bot.id)) bots.put(bot)
  /** Also for the desktop, which looks into the folder while no server runs on it. */
  const listed = <Changed>(change: () => Changed): Changed =>
    store.atOnce(() => {
      const changed = change()
      replaceFile(join(dataDir, BOTS_FILE), JSON.stringify(bots.all()))
      return changed
    })
  /** One that is too long already may still become shorter, or leave. */
  const checked = <Given extends Partial<Bot>>(next: Given, before: Partial<Bot> = {}): Given => {
    if (bytesOf(next) > Math.max(MOST_BYTES, bytesOf(before)))
      throw Object.assign(new Error('the bot’s texts are too long'), { code: 'EFBIG' })
    return next
  }

  return {
    get: bots.get,
    all: bots.all,
    /** Of those that moved away only a line is left, and years of moves would leave no room for another bot. */
    full: (isUnused: (bot: Bot) => boolean) =>
      bots.all().filter((bot) => Object(bot.movedTo).state !== 'moved' && !isUnused(bot)).length >= MOST_BOTS,
    /** Taken by its id: one that is there stays as it is. */
    add: ({ id = newId(), threadId = newId(), ...fields }: Partial<Bot> & { readonly name: string }): Bot =>
      bots.get(id) ?? listed(() => bots.put(checked({ ...fields, id, threadId, createdAt: now() }))),
    remove: (id: string) => listed(() => bots.remove(id)),
    /** Null takes a field away. */
    change(id: string, given: Readonly<Record<string, unknown>>) {
      const fields = Object.fromEntries(Object.entries(given).map(([name, value]) => [name, value ?? undefined]))
      checked({ ...bots.get(id), ...fields }, bots.get(id))
      return listed(() => bots.change(id, fields))
    },
  }
}

function readList(file: string): readonly Bot[] {
  try {
    return (jsonFile(file).read() as Bot[]).filter((bot) => isUsable('bot', bot))
  } catch {
    return []
  }
}

const bytesOf = ({ movedTo: _, ...bot }: Partial<Bot>) => Buffer.byteLength(JSON.stringify(bot))
