import { type Dirent, lstatSync, opendirSync } from 'node:fs'
import { join } from 'node:path'
import type { SharedOperation } from '../../job.ts'
import { identityOf } from '../boundary/identity.ts'
import type { ProtectedPlaces } from '../boundary/protected-places.ts'
import type { Way } from '../boundary/walk.ts'
import { heedStop } from '../heed-stop.ts'
import { Refusal } from '../refusal.ts'
import { sharedResult } from '../shared-result.ts'
import { sha256 } from './change-file.ts'
import { openSharedFile, withWay } from './shared-file.ts'

const MOST_ENTRIES = 200
/** Servers take 4,000,000 bytes. */
const RESULT_LIMIT = 3_900_000

/** In the order in which the disk gives them. */
export function listFiles(look: () => Way, { ids }: ProtectedPlaces): object {
  return withWay(look, ({ target }) => {
    const folder = opendirSync(target)
    try {
      const entries: { name: string; type: string }[] = []
      for (let entry = folder.readSync(); entry; entry = folder.readSync()) {
        if (entries.length === MOST_ENTRIES) return { entries, truncated: true }
        entries.push({ name: entry.name, type: typeOf(entry, join(target, entry.name), ids) })
      }
      return { entries, truncated: false }
    } finally {
      folder.closeSync()
    }
  })
}

function typeOf(entry: Dirent, path: string, ids: ProtectedPlaces['ids']): string {
  if (entry.isSymbolicLink()) return 'blocked-link'
  try {
    if (ids.has(identityOf(lstatSync(path, { bigint: true })))) return 'protected'
  } catch {
    // Gone meanwhile, or nobody may look.
  }
  return entry.isDirectory() ? 'directory' : 'file'
}

export async function readFile({ encoding = 'utf8' }: SharedOperation, look: () => Way, signal: AbortSignal) {
  using file = openSharedFile(look, 'read')
  await heedStop(signal)
  const content = file.read()
  const answer = { content: content.toString(encoding), encoding, bytes: content.length, sha256: sha256(content) }
  // Each quotation mark of the file takes four bytes there.
  if (Buffer.byteLength(JSON.stringify(sharedResult(answer))) > RESULT_LIMIT) {
    throw new Refusal('This file is too big to read as text. Read it with encoding base64.')
  }
  return answer
}
