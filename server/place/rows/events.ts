import { Readable } from 'node:stream'
import { type Rows, row, sentBytes } from '../../http.ts'
import type { Place } from '../place.ts'
import { eventStream, pageLines } from '../told-live.ts'

/** Tells what changes and what is being written, for as long as somebody listens: an open page, or with "screens=off" none. */
export const rows: Rows<Place> = ({ workspace, sessions }) => [
  row({
    at: 'GET /api/events',
    who: ['owner', 'member'],
    answer({ gone, caller, query }) {
      const isPage = query.get('screens') !== 'off'
      const { first, told } = isPage ? pageLines() : eventStream()
      const lines = new Readable({ read() {} })
      const stop = workspace.onChange((change) => {
        // Whoever was signed out meanwhile hears no more.
        const over = caller.id !== undefined && !sessions.get(caller.id)
        if (over) stop()
        lines.push(over ? null : told(change))
      })
      gone.addEventListener('abort', stop)
      // Nothing is sent before the first byte, and whoever listens waits to hear that they are connected.
      lines.push(first)
      return sentBytes(lines, isPage ? 'application/x-ndjson' : 'text/event-stream')
    },
  }),
]
