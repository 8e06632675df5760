import { type Rows, redirected, refused, row } from '../../http.ts'
import { pageFile } from '../../page-files.ts'
import type { Place } from '../place.ts'

/** What people see: the files of `pages/`, and the place's own page at every address that isn't one. */
export const rows: Rows<Place> = ({ kind }) => [
  row({
    at: 'GET *',
    who: 'anybody',
    answer({ path: { rest = '/' }, query, caller }) {
      if (rest.startsWith('/api/') || rest.startsWith('/.well-known/'))
        return refused(404, 'there is no such thing here')
      const file = pageFile(rest)
      if (file) return file
      if (kind === 'computer' || caller.role !== 'nobody') return pageFile('index')
      const asked = `${rest}${query.size ? `?${query}` : ''}`
      return redirected(rest === '/' ? '/pair' : `/pair?next=${encodeURIComponent(asked)}`)
    },
  }),
]
