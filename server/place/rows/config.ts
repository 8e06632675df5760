import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Rows, row } from '../../http.ts'
import type { Place } from '../place.ts'

export const rows: Rows<Place> = ({ dataDir }) => {
  const config = () => JSON.parse(readOr(join(dataDir, 'config.json'), '{}'))
  return [
    row({ at: 'GET /api/config', who: ['owner'], answer: config }),
    // The desktop stores the keys that it sends; nothing here calls a provider with them.
    row({ at: 'PUT /api/config', who: ['owner'], answer: () => ({ ok: true }) }),
    row({ at: 'POST /api/config/reload', who: ['owner'], answer: () => ({ ok: true, config: config() }) }),
  ]
}

function readOr(path: string, missing: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return missing
  }
}
