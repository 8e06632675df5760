import * as v from 'valibot'
import { type Rows, refused, row, sentBytes } from '../../http.ts'
import type { Organization } from '../organization.ts'

/** What the organization publishes, and what its people's computers say became of it. */
export const rows: Rows<Organization> = ({ packages, devices }) => [
  row({ at: 'GET /api/desktop/library', who: ['device'], answer: packages.catalog }),
  row({
    at: 'GET /api/desktop/library/blobs/:digest',
    who: ['device'],
    answer({ path }) {
      const bytes = packages.release(path.digest ?? '')
      return bytes ? sentBytes(bytes, 'application/json') : refused(404, 'not_found')
    },
  }),
  row({
    at: 'POST /api/desktop/library/report',
    who: ['device'],
    body: v.object({
      packages: v.array(
        v.object({
          packageId: v.string(),
          release: v.string(),
          state: v.string(),
          reason: v.optional(v.string()),
        }),
      ),
    }),
    answer: ({ caller, body }) => void devices.reported(caller.id ?? '', { packages: body.packages }),
  }),
]
