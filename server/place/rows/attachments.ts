import { type Rows, refused, row, sentBytes } from '../../http.ts'
import type { Place } from '../place.ts'

const PICTURES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
}

export const rows: Rows<Place> = ({ workspace: { attachments } }) => [
  row({
    at: 'POST /api/attachments',
    who: ['owner', 'member'],
    body: 'bytes',
    answer({ headers, body }) {
      const ending = Object.keys(PICTURES).find((name) => PICTURES[name] === headers['content-type'])
      if (!ending) return refused(415, 'only pictures can be attached here')
      return { path: `attachments/${attachments.save(body, ending)}` }
    },
  }),
  row({
    at: 'GET /api/attachments/:name',
    who: ['owner', 'member'],
    answer({ path: { name = '' } }) {
      const bytes = attachments.shown(name)
      const type = PICTURES[name.split('.').at(-1) ?? ''] ?? 'application/octet-stream'
      return bytes ? sentBytes(bytes, type) : refused(404, 'there is no such attachment')
    },
  }),
]
