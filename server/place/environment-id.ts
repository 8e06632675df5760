import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'

/** By which a desktop knows this folder's server again, under whatever address. Made once. */
export function environmentId(dataDir: string, newId: () => string): string {
  const path = join(dataDir, 'environment-id')
  // An empty one is what a power cut left.
  const known = textOf(path)
  if (known) return known
  const id = newId()
  replaceFile(path, id)
  return id
}

function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
