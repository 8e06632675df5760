import * as v from 'valibot'
import { whole } from '../../cloud/clouds/forms.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

const counts = cleaner(v.record(v.string(), whole(0, Number.MAX_SAFE_INTEGER)))

/**
 * Counts in the folder with this computer's bots how often they were compared with each Cloud. The record of what went
 * lies elsewhere and counts the same: a folder that was put back to an earlier day tells less.
 */
export function openPasses(file: JsonFile) {
  function read() {
    try {
      return counts(file.read()) ?? {}
    } catch {
      return {}
    }
  }
  return {
    count: (cloud: string) => read()[cloud] ?? 0,
    /** Answers whether it is on disk. */
    save(cloud: string, count: number): boolean {
      try {
        file.write({ ...read(), [cloud]: count })
        return true
      } catch {
        return false
      }
    },
  }
}
export type Passes = ReturnType<typeof openPasses>

/** For things whose folder isn't known. */
export const UNCOUNTED: Passes = { count: () => 0, save: () => false }
