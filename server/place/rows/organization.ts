import { type Rows, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** What the person's organization asks on this computer. */
export const rows: Rows<Place> = ({ organization }) => [
  row({ at: 'GET /api/organization', who: ['owner'], answer: () => ({ rules: organization?.rules() }) }),
]
