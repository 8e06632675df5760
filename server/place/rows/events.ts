import { Readable } from 'node:stream'
import { type Rows, row, sentBytes } from '../../http.ts'
import type { Place } from '../place.ts'

/** Tells an open page what changes and what is being written, one line of JSON each, for as long as it listens. */
export const rows: Rows<Place> = ({ workspace, sessions }) => [
  row({
    at: 'GET /api/events',
    who: ['owner', 'member'],
    answer({ gone, caller }) {
      const lines = new Readable({ read() {} })
      const stop = workspace.onChange((change) => {
        // Whoever was signed out meanwhile hears no more.
        const over = caller.id !== undefined && !sessions.get(caller.id)
        if (over) stop()
        lines.push(over ? null : `${JSON.stringify(change)}\n`)
      })
      gone.addEventListener('abort', stop)
      // Nothing is sent before the first byte, and the page waits to hear that it is connected.
      lines.push('\n')
      return sentBytes(lines, 'application/x-ndjson')
    },
  }),
]
