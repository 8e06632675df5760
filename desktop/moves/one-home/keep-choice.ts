import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

const form = cleaner(v.object({ v: v.literal(1), on: v.boolean(), auto: lenient(v.literal(true)) }))

/** The switch that keeps this computer's bots on this computer. Can't be read while its file can't. */
export function createKeepChoice({ file, now = Date.now }: { readonly file: JsonFile; readonly now?: () => number }) {
  let stored: { readonly choice: ReturnType<typeof form> } | undefined
  const read = () => {
    stored ??= { choice: form(file.read()) }
    return stored.choice
  }
  return {
    on: () => read()?.on ?? false,
    /** Somebody turned it once, either way. */
    chosen: () => read() !== undefined,
    /** The app turned it by itself. */
    auto: () => read()?.auto ?? false,
    /** `auto` when the app does it by itself. */
    turn(on: boolean, { auto = false }: { readonly auto?: boolean } = {}) {
      const choice = { v: 1, on, ...(on && { ...(auto && { auto }), at: now() }) }
      file.write(choice)
      stored = { choice: form(choice) }
    },
  }
}
export type KeepChoice = ReturnType<typeof createKeepChoice>
