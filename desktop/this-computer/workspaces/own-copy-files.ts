import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { withoutMissing } from '../../ground/forms.ts'
import { jsonFile } from '../../ground/json-file.ts'

/** What the files of this computer's data folder tell while no server runs there. Read anew at each question. */

export interface FreezeMarker {
  readonly frozen: boolean
  /** Where the bots went. */
  readonly cloud?: string | undefined
  readonly place?: string | undefined
}

const text = v.fallback(v.optional(v.string()), undefined)
const markerForm = v.object({ cloud: text, place: text })
const settingsForm = v.object({ language: v.pipe(v.string(), v.nonEmpty()) })

/** Only a marker that isn't there means that the folder isn't frozen: a move must never start from a frozen copy. */
export function readFreezeMarker(dataDir: string): FreezeMarker {
  try {
    const stored = jsonFile(join(dataDir, 'moved.json')).read()
    return { frozen: true, ...withoutMissing(v.parse(markerForm, stored)) }
  } catch (error) {
    return { frozen: (error as NodeJS.ErrnoException).code !== 'ENOENT' }
  }
}

export function readEnvironmentId(dataDir: string): string | undefined {
  try {
    return readFileSync(join(dataDir, 'environment-id'), 'utf8').trim() || undefined
  } catch {
    return undefined
  }
}

export function readLanguage(dataDir: string): string | undefined {
  try {
    return v.parse(settingsForm, jsonFile(join(dataDir, 'config.json')).read()).language
  } catch {
    return undefined
  }
}
