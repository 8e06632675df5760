import { readFileSync } from 'node:fs'
import { join } from 'node:path'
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
  return {
    read: (): Settings => parsed() ?? {},
    change(fields: Settings): Settings {
      if (diskFull()) throw noRoom()
      const known = parsed()
      if (!known) keepOldFile(file, now())
      const next = { ...known, ...fields }
      replaceFile(file, JSON.stringify(next, null, 2))
      return next
    },
  }
}
