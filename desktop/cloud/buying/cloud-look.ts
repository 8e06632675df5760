import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { ENTRY_COLORS, type EntryColor, oneLine } from '../../ground/saved-places/cleaning.ts'
import { CLOUD_HOME_NAME } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

/** The most characters of a name that is chosen here. */
const MAX_NAME = 28

const lookForm = v.object({
  name: v.pipe(
    v.string(),
    v.transform((name) => oneLine(name)),
    v.minLength(1),
    v.check((name) => [...name].length <= MAX_NAME && !/\p{Cc}/u.test(name)),
  ),
  color: v.picklist(ENTRY_COLORS),
})
export type CloudLook = v.InferOutput<typeof lookForm>
const cleanLook = cleaner(lookForm)

const recordForm = v.object({
  accountId: v.string(),
  ...lookForm.entries,
  /** What the service called the Cloud at that moment; null for nothing yet. Gone once its own name counts. */
  listed: lenient(v.nullable(v.string())),
})
type LookRecord = v.InferOutput<typeof recordForm>

/** What the person calls the Cloud that they are buying, and its colour, until it is one of their places. */
export function createCloudLook({
  file,
  accountId,
  savedCloud,
  changeSaved,
  listedName,
  t,
}: {
  file: JsonFile
  accountId: () => string | undefined
  /** My Cloud among the saved places. From then on its own look is the one that counts. */
  savedCloud: () => { readonly name: string; readonly color?: EntryColor | undefined } | undefined
  changeSaved: (look: CloudLook) => void
  /** My Cloud's name at the hosted service. */
  listedName: () => string | undefined
  t: NativeText
}) {
  let read: { readonly record: LookRecord | undefined } | undefined

  function record(): LookRecord | undefined {
    read ??= { record: fromFile() }
    return read.record?.accountId === accountId() ? read.record : undefined
  }
  function fromFile() {
    try {
      return cleaner(recordForm)(file.read())
    } catch {
      return undefined
    }
  }
  function keep(next: LookRecord) {
    read = { record: next }
    try {
      file.write(next)
    } catch {
      // It counts for this run.
    }
  }

  /** What was chosen here by this account. */
  function chosen(): CloudLook | undefined {
    const kept = record()
    return kept && { name: kept.name, color: kept.color }
  }
  function current(): CloudLook {
    const saved = savedCloud()
    if (saved) return { name: saved.name, color: saved.color ?? 'blue' }
    return chosen() ?? { name: CLOUD_HOME_NAME, color: 'blue' }
  }

  return {
    chosen,
    current,
    save(name: unknown, color: unknown): CloudLook {
      const look = cleanLook({ name, color })
      if (!look) throw new Error(t('native.cloud.invalidLook', { count: MAX_NAME }))
      const account = accountId()
      if (account) keep({ accountId: account, ...look, listed: listedName() ?? null })
      if (savedCloud()) changeSaved(look)
      return current()
    },
    /** What My Cloud is called here while the service lists it under a name. A later name there is the person's newer choice. */
    nameFor(listed: string): string {
      const kept = record()
      if (kept?.listed === undefined) return listed
      if (kept.listed === listed) return kept.name
      // Its first name there is no rename.
      if (kept.listed === null) {
        keep({ ...kept, listed })
        return kept.name
      }
      const { listed: _, ...rest } = kept
      keep({ ...rest, name: cleanLook({ ...rest, name: listed })?.name ?? kept.name })
      return listed
    },
  }
}
