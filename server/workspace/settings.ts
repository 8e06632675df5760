import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'

export type Settings = Readonly<Record<string, unknown>>

/** The person's settings, in a file that they may also edit by hand. */
export function createSettings({ dataDir, diskFull }: { dataDir: string; diskFull(): boolean }) {
  const file = join(dataDir, 'config.json')
  const read = (): Settings => {
    try {
      return JSON.parse(readFileSync(file, 'utf8'))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      throw error
    }
  }
  return {
    read,
    change(fields: Settings): Settings {
      if (diskFull()) throw Object.assign(new Error('the disk is full'), { code: 'ENOSPC' })
      const next = { ...read(), ...fields }
      replaceFile(file, JSON.stringify(next, null, 2))
      return next
    },
  }
}
