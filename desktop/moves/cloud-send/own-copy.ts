import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { SendSource } from './pass.ts'

const ROUTE = '/api/cloud-send/kind'
/** Where one item lies that goes as its server keeps it, whichever side is asked. */
export const copyRoute = (key: string) => `${ROUTE}?key=${encodeURIComponent(key)}`
/** Takes one. */
export const COPIES_ROUTE = ROUTE

const form = v.object({
  record: v.unknown(),
  /** The folder that paths in the record begin with. */
  dataDir: lenient(v.string()),
  runs: lenient(v.array(v.unknown())),
  changedAt: lenient(v.pipe(v.number(), v.safeInteger())),
  computer: lenient(v.pipe(v.string(), v.nonEmpty())),
  /** Somebody else wrote it, and it may do less there. */
  confined: lenient(v.boolean()),
})
export type OwnCopy = v.InferOutput<typeof form>
export const parseCopy = cleaner(form)

/** One item as the source keeps it; nothing when it says nothing that can be used. */
export const readCopy = async (source: SendSource, key: string) => parseCopy(await source.json(copyRoute(key)))
