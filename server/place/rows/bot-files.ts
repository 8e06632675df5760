import * as v from 'valibot'
import { answered, type Rows, refused, row, sentBytes } from '../../http.ts'
import { createBotFiles } from '../../workspace/bot-files.ts'
import type { Place } from '../place.ts'

const number = v.pipe(v.string(), v.regex(/^\d{1,16}$/), v.transform(Number))
const part = v.object({
  path: v.string(),
  size: number,
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
  offset: number,
  expect: v.optional(v.string()),
})

/** The bots' files, as a move reads them at one place and brings them to another. */
export const rows: Rows<Place> = ({ dataDir, control, choices }) => {
  const files = createBotFiles({ dataDir, diskFull: () => control.state().fullDisk })
  return [
    row({
      at: 'GET /api/cloud-send/files',
      who: ['owner'],
      async answer({ query }) {
        const path = query.get('path')
        if (path === null) return { v: 1, files: await files.list(choices.of(query)), space: control.state().disk }
        const bytes = files.read(path, Number(query.get('offset')), Number(query.get('length')))
        return bytes ? sentBytes(bytes, 'application/octet-stream') : refused(404, 'there is no such file')
      },
    }),
    row({
      at: 'POST /api/cloud-send/files',
      who: ['owner'],
      body: 'bytes',
      answer({ query, body }) {
        const arrived = files.take(v.parse(part, Object.fromEntries(query)), body)
        if (arrived === 'stored') return answered({ ok: true }, { status: 201 })
        if (arrived === 'conflict') return refused(409, 'another file is there', { conflict: true })
        const { taken, received } = arrived
        return taken ? { received } : refused(409, 'this part comes elsewhere', { received })
      },
    }),
  ]
}
