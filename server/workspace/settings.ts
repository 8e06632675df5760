import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../../desktop/ground/forms.ts'
import { keepOldFile, replaceFile } from '../../desktop/ground/json-file.ts'
import { noRoom } from '../no-room.ts'

type Settings = Readonly<Record<string, unknown>>

/** The person's settings, in a file that they may also edit by hand. */
export function createSettings({ dataDir, now, diskFull }: { dataDir: string; now(): number; diskFull(): boolean }) {
  const file = join(dataDir, 'config.json')
  /** Nothing where somebody mistyped, or a disk damaged it. */
  const parsed = (): Settings | undefined => {
    try {
      const found: unknown = JSON.parse(readFileSync(file, 'utf8'))
      return isRecord(found) ? found : undefined
    } catch (error) {
      if (error instanceof SyntaxError) return undefined
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      throw error
    }
  }
  /** As this place last wrote them, or was told to read them anew. */
  let known: Settings = {}
  try {
    known = parsed() ?? {}
  } catch {
    // Whoever asks for them hears why.
  }
  return {
    read: (): Settings => parsed() ?? {},
    /** What the person has changed by hand counts already: this says what that is, or why nothing of it does. */
    reload() {
      if (!existsSync(file)) return { ok: false, code: 'missing' } as const
      const found = parsed()
      if (!found)
        return { ok: false, error: 'config.json can’t be read. Look for a comma or a quote too many.' } as const
      const names = Object.keys({ ...known, ...found })
      const changed = names.filter((name) => !isDeepStrictEqual(known[name], found[name]))
      known = found
      return { ok: true, applied: changed } as const
    },
    change(fields: Settings): Settings {
      if (diskFull()) throw noRoom()
      const before = parsed()
      if (!before) keepOldFile(file, now())
      const next = { ...before, ...fields }
      replaceFile(file, JSON.stringify(next, null, 2))
      known = next
      return next
    },
  }
}
