import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

/** The server that a launch didn't reach, so that this computer opened instead. */
export interface LaunchFallback {
  readonly id: string
  /** The person said that they stay here. */
  readonly chose: boolean
  /** By the time of day. */
  readonly at: number
}

const read = cleaner(
  v.object({
    id: v.string(),
    chose: v.pipe(
      v.unknown(),
      v.transform((chose) => chose === true),
    ),
    at: v.fallback(v.pipe(v.number(), v.finite()), 0),
  }),
)

/** Keeps it until that is over. What can't be written is known to this launch alone. */
export const launchFallbackFile = (file: JsonFile) => ({
  read(): LaunchFallback | undefined {
    try {
      return read(file.read())
    } catch {
      return undefined
    }
  },
  write(fallback: LaunchFallback | undefined) {
    try {
      file.write(fallback ?? {})
    } catch {
      // This launch still knows.
    }
  },
})
