import { hostname } from 'node:os'
import { type Rows, row } from '../../http.ts'
import { environmentId } from '../environment-id.ts'
import type { Place } from '../place.ts'

export const rows: Rows<Place> = ({ dataDir, name, version, control }) => [
  row({
    at: 'GET /api/health',
    who: 'anybody',
    answer: () => ({ app: 'marlzelk', pid: control.state().pid ?? process.pid, static: true }),
  }),
  row({
    at: 'GET /.well-known/marlzelk/environment',
    who: 'anybody',
    answer: () => ({
      environmentId: control.state().identity ?? environmentId(dataDir),
      label: name ?? hostname(),
      version,
    }),
  }),
]
