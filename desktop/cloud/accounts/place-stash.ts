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
  v.record(v.string(), v.object({ places: list, rows: list, inWindow: lenient(v.array(v.unknown())) })),
)

/** What is kept of an account. */
export interface KeptPlaces {
  /** Its places and circles, while it isn't in use. */
  readonly places: readonly RemoteEntry[]
  readonly rows: readonly KeptCircle[]
  /** Where the window may be signed in for it. None once all of that was taken out of the window. */
  readonly inWindow?: readonly RemoteEntry[] | undefined
}
export const NOTHING_KEPT: KeptPlaces = { places: [], rows: [] }

/** The places of the accounts on this computer: names and addresses, and no secret. The file is read once. */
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
    // Each by itself: a Cloud that answers elsewhere since keeps its id, and the window can be signed in at both addresses.
    const remote = (sent: readonly unknown[]) => sent.flatMap((one) => readEntries([one])).filter(isRemote)
    return new Map(
      Object.entries(known ?? {}).map(([account, { places, rows, inWindow }]): [string, KeptPlaces] => [
        account,
        {
          places: remote(places),
          rows: rows.flatMap((one) => cleaner(circle)(one) ?? []),
          inWindow: inWindow && remote(inWindow),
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
    of: (account: string): KeptPlaces => all().get(account) ?? NOTHING_KEPT,
    put: (account: string, kept: KeptPlaces) => write(new Map(all()).set(account, kept)),
    drop(account: string) {
      if (all().has(account)) write(new Map([...all()].filter(([id]) => id !== account)))
    },
  }
}
export type PlaceStash = ReturnType<typeof createPlaceStash>
