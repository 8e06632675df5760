import { type Rows, refused, row } from '../../http.ts'
import { pageFile } from '../../page-files.ts'
import type { Organization } from '../organization.ts'

/** What the portal shows in a browser. Whoever opens it here administers it. */
export const rows: Rows<Organization> = ({ name, devices, packages }) => [
  row({ at: 'GET /', who: 'anybody', answer: () => pageFile('portal') }),
  row({ at: 'GET /enroll', who: 'anybody', answer: () => pageFile('approve') }),
  row({
    at: 'GET /computers',
    who: 'anybody',
    answer: () => ({
      name,
      computers: devices
        .live()
        .map(({ id, name, email, appVersion, packages = [] }) => ({ id, name, email, appVersion, packages })),
      packages: packages.catalog().packages.map(({ packageId: id, name, mode, release }) => ({
        ...{ id, name, mode },
        version: release.version,
      })),
    }),
  }),
  row({
    at: 'DELETE /computers/:id',
    who: 'anybody',
    answer: ({ path }) => (devices.revoke(path.id ?? '') ? {} : refused(404, 'there is no such computer')),
  }),
  row({ at: 'GET /*', who: 'anybody', answer: ({ path: { rest = '' } }) => pageFile(rest) ?? refused(404, 'no page') }),
]
