import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { jsonFile, keepOldFile, removeDrafts } from '../../ground/json-file.ts'
import { ENTRY_COLORS, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { readEntries } from '../../places/environments/environments-text.ts'

/** A waiting account's circle, as it looked when the account was last in use. */
const circle = v.pipe(
  v.object({
    id: v.string(),
    name: v.string(),
    color: v.fallback(v.nullable(v.picklist(ENTRY_COLORS)), null),
    kind: v.picklist(['cloud', 'team']),
    opens: v.literal(true),
    ended: lenient(v.literal(true)),
  }),
  v.transform(withoutMissing),
)
export type KeptCircle = v.InferOutput<typeof circle>

const list = v.fallback(v.array(v.unknown()), [])
const entries = cleaner(
  v.record(
    v.string(),
    v.object({ places: list, rows: list, leaving: lenient(v.picklist(['waits', 'leaves', 'renewed'])) }),
  ),
)

/** What is kept of an account that is not in use. */
export interface KeptPlaces {
  readonly places: readonly RemoteEntry[]
  readonly rows: readonly KeptCircle[]
  /** The change of account in which they were to be taken away hasn't come to its end. */
  readonly leaving?: 'waits' | 'leaves' | 'renewed' | undefined
}
const NOTHING: KeptPlaces = { places: [], rows: [] }

/** The places of the accounts that wait: names and addresses, and no secret. The file is read once. */
export function createPlaceStash({ path, now = Date.now }: { path: string; now?: () => number }) {
  const file = jsonFile(path)
  let held: ReadonlyMap<string, KeptPlaces> | undefined
  /** What lies there can't be understood, and mustn't be written over. */
  let strange = false

  function all(): ReadonlyMap<string, KeptPlaces> {
    held ??= read()
    return held
  }

  function read() {
    removeDrafts(path)
    let found: unknown = {}
    try {
      found = file.read()
    } catch (error) {
      strange = Object(error).code !== 'ENOENT'
    }
    const known = entries(found)
    strange ||= !known
    return new Map(
      Object.entries(known ?? {}).map(([account, { places, rows, leaving }]): [string, KeptPlaces] => [
        account,
        {
          places: readEntries(places).filter(isRemote),
          rows: rows.flatMap((one) => cleaner(circle)(one) ?? []),
          leaving,
        },
      ]),
    )
  }

  function write(next: ReadonlyMap<string, KeptPlaces>) {
    if (strange) keepOldFile(path, now())
    strange = false
    file.write(Object.fromEntries(next))
    held = next
  }

  return {
    all,
    of: (account: string): KeptPlaces => all().get(account) ?? NOTHING,
    put: (account: string, kept: KeptPlaces) => write(new Map(all()).set(account, kept)),
    drop(account: string) {
      if (all().has(account)) write(new Map([...all()].filter(([id]) => id !== account)))
    },
  }
}
export type PlaceStash = ReturnType<typeof createPlaceStash>
