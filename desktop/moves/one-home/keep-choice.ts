import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

const form = cleaner(v.object({ v: v.literal(1), on: v.boolean(), auto: lenient(v.literal(true)) }))

/** The switch that keeps this computer's bots on this computer. Can't be read while its file can't. */
export function createKeepChoice({ file, now = Date.now }: { readonly file: JsonFile; readonly now?: () => number }) {
  return {
    on: () => form(file.read())?.on ?? false,
    /** Somebody turned it once, either way. */
    chosen: () => form(file.read()) !== undefined,
    /** `auto` when the app does it by itself. */
    turn(on: boolean, { auto = false }: { readonly auto?: boolean } = {}) {
      file.write({ v: 1, on, ...(on && { ...(auto && { auto }), at: now() }) })
    },
  }
}
export type KeepChoice = ReturnType<typeof createKeepChoice>
