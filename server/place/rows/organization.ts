import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What the person's organization asks on this computer, and what it publishes for them. */
export const rows: Rows<Place> = ({ organization }) => {
  if (!organization) return []
  const { rules, packages } = organization
  return [
    row({
      at: 'GET /api/organization',
      who: ['owner'],
      answer: () => ({ rules: rules(), packages: packages.listed() }),
    }),
    row({
      at: 'POST /api/organization/packages/:id',
      who: ['owner'],
      answer: ({ path }) => (packages.add(path.id ?? '') ? {} : refused(409, 'this package can’t be added now')),
    }),
  ]
}
