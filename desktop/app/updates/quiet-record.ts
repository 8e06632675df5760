import * as v from 'valibot'
import { isNewerVersion } from '../../../platform/newer-version.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

/** A launch so soon after an install began is that install's own. */
const REOPEN_MS = 300_000

const some = v.pipe(v.string(), v.nonEmpty())
const whole = v.pipe(v.number(), v.safeInteger())
const recordForm = v.union([
  v.object({
    v: v.literal(1),
    from: some,
    to: some,
    tries: v.fallback(v.pipe(whole, v.minValue(1)), 1),
    /** Until the next launch: when it began, and whether the window was there. */
    at: lenient(whole),
    window: lenient(v.boolean()),
  }),
  v.object({ v: v.literal(1), updated: some }),
])
const readRecord = cleaner(recordForm)

/** Passes on from one launch to the next how installs went that nobody had asked for. Made once in each launch. */
export function openQuietRecord({
  file,
  version,
  now = Date.now,
}: {
  file: JsonFile
  version: string
  now?: () => number
}) {
  const read = () => {
    try {
      return readRecord(file.read())
    } catch {
      return undefined // None yet, or nobody can tell any more.
    }
  }
  const write = (record: v.InferOutput<typeof recordForm> | null) => {
    try {
      file.write(record)
    } catch {
      // The next install counts from where this one did.
    }
  }
  const attempt = () => {
    const record = read()
    return record && 'to' in record ? record : undefined
  }
  const triesOf = (to: string) => {
    const last = attempt()
    return last?.to === to ? last.tries : 0
  }
  /** It isn't under way any more: no later launch is its own. */
  function settle() {
    const last = attempt()
    if (last && (last.at ?? last.window) !== undefined) write({ v: 1, from: last.from, to: last.to, tries: last.tries })
  }

  const last = attempt()
  const age = now() - (last?.at ?? Number.NEGATIVE_INFINITY)
  if (last && isNewerVersion(version, last.from)) write({ v: 1, updated: version })
  else settle()
  const record = read()
  let updated = record && 'updated' in record && record.updated === version ? version : undefined

  return {
    /** The app was out of sight, and is to stay so. */
    isHiddenStart: last?.window === false && age >= 0 && age <= REOPEN_MS,
    /** The version that came by itself, until the person has read that. */
    updated: () => updated,
    seen() {
      if (updated) write(null)
      updated = undefined
    },
    triesOf,
    begin(to: string, isShown: boolean) {
      write({ v: 1, from: version, to, tries: triesOf(to) + 1, at: now(), window: isShown })
    },
    failed: settle,
  }
}
export type QuietRecord = ReturnType<typeof openQuietRecord>
