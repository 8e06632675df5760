import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { cleaner } from '../ground/forms.ts'
import { jsonFile, keepOldFile } from '../ground/json-file.ts'
import type { Log } from '../ground/log.ts'

const moment = v.number()
/** A folder that this computer shares. */
const entry = v.looseObject({
  /** Its name on this computer alone, for good. */
  key: v.string(),
  /** My Cloud's; null until that has taken it. */
  id: v.nullable(v.string()),
  pcPath: v.string(),
  name: v.string(),
  /** What the person said of files that are gone here. */
  deletes: v.nullable(v.picklist(['remove', 'keep'])),
  /** How many they were shown. */
  deletesShown: v.optional(v.number()),
  /** It was moved: the person is asked before anything is removed from My Cloud. */
  asksFirst: v.optional(v.boolean()),
  addedAt: moment,
  /** The folder that bots use here, whose copy this is. */
  lentId: v.optional(v.string()),
  write: v.optional(v.boolean()),
  lendTried: v.optional(v.boolean()),
  /** What bots did there while this computer was away, and what lies beside the person's own version of it. */
  kept: v.optional(v.array(v.object({ path: v.string(), beside: v.string(), at: moment }))),
})
const saved = v.looseObject({
  version: v.literal(2),
  computerId: v.optional(v.string()),
  /** Of the Cloud whose ids these are. */
  origin: v.optional(v.string()),
  shared: v.array(entry),
  outputs: v.nullish(v.object({ enabled: v.boolean(), since: moment })),
  /** The saved place of My Cloud that gave lent folders their ids. */
  lentAt: v.optional(v.string()),
  /** Copies that are still to be removed there. */
  unregister: v.optional(v.array(v.string()), []),
})
export type CloudFilesEntry = v.InferOutput<typeof entry>
export type CloudFilesSettings = v.InferOutput<typeof saved> & {
  readonly computerId: string
  readonly outputs: { readonly enabled: boolean; readonly since: number }
}

export type FilesSettings = ReturnType<typeof openFilesSettings>

/** What the person shares with My Cloud. Each change is on the disk before anything follows from it. */
export function openFilesSettings({ path, now = Date.now, log }: { path: string; now?: () => number; log: Log }) {
  const file = jsonFile(path)
  let current = read()

  const settings = {
    current: () => current,
    change(fields: Partial<CloudFilesSettings>) {
      const next = { ...current, ...fields }
      file.write(next)
      current = next
    },
    entry: (key: string) => current.shared.find((one) => one.key === key),
    /** Nothing where the folder isn't shared any more. */
    changeEntry(key: string, fields: Partial<CloudFilesEntry>) {
      if (!settings.entry(key)) return
      settings.change({ shared: current.shared.map((one) => (one.key === key ? { ...one, ...fields } : one)) })
    },
  }
  return settings

  function read(): CloudFilesSettings {
    const found = readSaved()
    const whole = {
      ...{ version: 2 as const, shared: [], unregister: [], ...found },
      computerId: found?.computerId ?? randomUUID(),
      outputs: found?.outputs ?? { enabled: true, since: now() },
    }
    if (!found?.computerId || !found.outputs) file.write(whole)
    return whole
  }

  /** One that only can't be read now is no empty one: opening fails, and is tried again. */
  function readSaved() {
    let content: unknown
    try {
      content = file.read()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      if (!(error instanceof SyntaxError)) throw error
    }
    const found = cleaner(saved)(content)
    if (!found)
      log(`files: the list of shared folders could not be understood; it is kept as ${keepOldFile(path, now())}`)
    return found
  }
}
