import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const done = v.object({ v: v.literal(1), holder: v.string(), ack: v.array(v.string()) })

/** The computer that runs the bots fetches what was written to them here. */
export const rows: Rows<Place> = ({ dataDir, homeInbox }) => {
  const notHeld = () => refused(409, 'this computer does not run the bots')
  return [
    row({
      at: 'GET /api/home-lease/inbox',
      who: ['owner'],
      async answer({ query, gone }) {
        const holder = query.get('holder') ?? ''
        if (homeInbox.isHolders(holder) && query.get('wait')) await homeInbox.wait(gone)
        return homeInbox.isHolders(holder) ? { v: 1, dataDir, entries: homeInbox.list() } : notHeld()
      },
    }),
    row({
      at: 'POST /api/home-lease/inbox',
      who: ['owner'],
      body: done,
      answer({ body: { holder, ack } }) {
        if (!homeInbox.isHolders(holder)) return notHeld()
        homeInbox.done(ack)
        return { v: 1 }
      },
    }),
  ]
}
