import { EMPTY, type PlanRow, type SendItem } from './kinds.ts'
import type { Pass } from './pass.ts'
import type { Passes } from './passes.ts'
import type { SendRecord, SentPair } from './send-record.ts'

type Items = ReadonlyMap<string, SendItem>
type How = NonNullable<Parameters<Pass['done']>[1]>

/** Keeps what went in one pass, each item against what the Cloud itself says of it right after. */
export function createRecording({
  record,
  here,
  there,
  askFor,
}: {
  record: SendRecord
  /** Both sides at the start of the pass. */
  here: Items
  there: Items
  /** One item as the Cloud holds it now, with all that belongs to it; nothing when it doesn't say. */
  askFor(key: string): Promise<Items | undefined>
}) {
  const went = new Map<string, How>()
  const recorded = new Set<string>()
  const partsOf = (key: string) => [...(here.get(key)?.parts.keys() ?? [])]

  return {
    marks: {
      begin: (key, parts = partsOf(key)) => record.put('unfinished', key, parts),
      making: (key) => record.put('creating', key, here.get(key)?.parts.get('name') ?? EMPTY),
      made: (key) =>
        record.atOnce(() => {
          adopt(record, key, EMPTY)
          record.put('creating', key, undefined)
        }),
      done: (key, how = {}) => void went.set(key, how),
    } satisfies Partial<Pass>,

    /** Records what went so far, before anything can cut the pass off. Asked after each item. */
    async recordItem(key: string) {
      const keys = [...went.keys()].filter((one) => !recorded.has(one))
      const refused = !went.has(key) && record.get('unfinished', key) !== undefined
      const now = keys.length || refused ? await askFor(key) : undefined
      if (!now) return
      record.atOnce(() => remember(now, keys))
      // It is as it was: what the Cloud does to it from now on counts again.
      if (refused && isSame(now.get(key), there.get(key))) record.put('unfinished', key, undefined)
    },

    remember: (now: Items) => record.atOnce(() => remember(now, went.keys())),
  }

  function remember(now: Items, keys: Iterable<string>) {
    for (const key of keys) {
      const mine = here.get(key)
      const theirs = now.get(key)
      if (!mine || !theirs) continue
      const { parts = partsOf(key), again, wait } = went.get(key) ?? {}
      const pairs = parts.flatMap((part): [string, SentPair][] => {
        const hash = mine.parts.get(part)
        return hash === undefined ? [] : [[part, [hash, theirs.parts.get(part) ?? EMPTY]]]
      })
      settle(record, key, pairs)
      if (!again) record.put('created', key, undefined)
      if (!wait) record.put('unfinished', key, undefined)
      recorded.add(key)
    }
  }
}

/** Records parts over what was there. */
export function settle(record: SendRecord, key: string, pairs: Iterable<readonly [string, SentPair]>) {
  const known = record.get('sent', key)
  const fresh = [...pairs].filter(([part, [mine, theirs]]) => {
    const last = known?.get(part)
    return last?.[0] !== mine || last[1] !== theirs
  })
  if (fresh.length || !known) record.put('sent', key, new Map([...(known ?? []), ...fresh]))
}

/**
 * Both sides had the same once its backup was in place: whatever is otherwise here by now is newer. A send of some bots
 * alone lists no others, which are settled later.
 */
export function settleCameHome(record: SendRecord, here: Items) {
  record.atOnce(() => {
    for (const [key, parts] of [...record.all('cameHome')].filter(([key]) => here.has(key))) {
      const pairs = [...parts].map(([part, hash]) => [part, [hash, hash]] as const)
      settle(record, key, pairs)
      record.put('cameHome', key, undefined)
    }
  })
}

/**
 * Bots that the Cloud was asked to make are this computer's own if it has them. They may have another name there, so
 * theirs counts as sent.
 */
export function settleNewBots(record: SendRecord, there: Items) {
  for (const key of [...record.all('creating').keys()]) {
    const name = there.get(key)?.parts.get('name')
    if (name !== undefined) adopt(record, key, name)
    record.put('creating', key, undefined)
  }
  for (const key of record.all('created').keys()) {
    const name = there.get(key)?.parts.get('name')
    const [mine, theirs] = record.get('sent', key)?.get('name') ?? []
    if (name !== undefined && mine !== undefined && theirs === EMPTY) settle(record, key, [['name', [mine, name]]])
  }
}

/** What turns out to be there in all its parts has nothing left to send, whatever cut it off. */
export function settleArrived(record: SendRecord, rows: readonly PlanRow[]) {
  for (const { key, state } of rows) {
    if (state !== 'on-both' && state !== 'removed') continue
    record.put('unfinished', key, undefined)
    record.put('created', key, undefined)
  }
}

/**
 * The folder with this computer's bots can be another one than before: on a new disk, made anew where the old one
 * wasn't there, or put back to an earlier day. Nobody deleted what that one lacks, or changed what it has as it once was.
 */
export function settleFolder(record: SendRecord, here: Items, { id, passes }: { id: string; passes: Passes }) {
  const before = record.value('from')
  const cloud = record.value('environmentId') ?? ''
  const [counted, recorded] = [passes.count(cloud), record.value('passes')]
  const isOther = before !== null && (before !== id || counted < recorded)
  record.atOnce(() => {
    if (isOther) {
      for (const key of [...record.all('on').keys()]) if (!here.has(key)) record.put('on', key, undefined)
      for (const path of [...record.all('files').keys()]) record.put('files', path, undefined)
      for (const [key, pairs] of [...record.all('sent')]) {
        const mine = here.get(key)?.parts
        const asItIs = [...pairs].map(([part, [last, theirs]]) => [part, [mine?.get(part) ?? last, theirs]] as const)
        if (mine) settle(record, key, asItIs)
        else record.put('sent', key, undefined)
      }
    }
    if (before !== id) record.set('from', id)
  })
  // The folder's first: an app that ends in between must not take it for an older one.
  const next = Math.max(counted, recorded) + 1
  if (passes.save(cloud, next)) record.set('passes', next)
}

function adopt(record: SendRecord, key: string, nameThere: string) {
  const mine = record.get('creating', key)
  settle(record, key, mine === undefined ? [] : [['name', [mine, nameThere]]])
  record.put('created', key, true)
}

function isSame(one: SendItem | undefined, other: SendItem | undefined): boolean {
  if (!one || !other) return one === other
  return one.parts.size === other.parts.size && [...one.parts].every(([part, hash]) => other.parts.get(part) === hash)
}
