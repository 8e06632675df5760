import { type Rows, redirected, refused, row } from '../../http.ts'
import { pageFile } from '../../page-files.ts'
import type { Hosted } from '../hosted.ts'

/** What the service shows in a browser. */
export const rows: Rows<Hosted> = () => [
  row({ at: 'GET /cloud/desktop', who: 'anybody', answer: () => pageFile('approve') }),
  row({ at: 'GET /', who: 'anybody', answer: () => redirected('/cloud') }),
  row({ at: 'GET /*', who: 'anybody', answer: ({ path: { rest = '' } }) => pageFile(rest) ?? refused(404, 'no page') }),
]
