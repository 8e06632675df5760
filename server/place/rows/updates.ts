import * as v from 'valibot'
import { answered, type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const nothing = v.object({})
const holder = v.object({ by: v.string() })
const ADMIN_ONLY = refused(403, 'this is for whoever looks after the server', { code: 'admin_only' })

/** How a place gets its next release, and that of its coding engines. */
export const rows: Rows<Place> = ({ kind, updates, turns }) => {
  function status() {
    const run = updates.run()
    // The desktop and the hosted service update theirs.
    const mode = kind === 'server' ? 'button' : 'none'
    return { mode, current: updates.current(), activeTurns: turns.underWay(), ...(run && { run }) }
  }

  return [
    row({
      at: 'GET /api/updates/check',
      who: ['owner', 'member'],
      answer() {
        const [current, latest] = [updates.current(), updates.newest()]
        return { current, latest, available: latest !== current, install: 'npx' }
      },
    }),
    row({
      at: 'GET /api/updates/server',
      who: ['owner', 'member'],
      answer: ({ caller }) => (caller.role === 'owner' ? status() : ADMIN_ONLY),
    }),
    row({
      at: 'POST /api/updates/server',
      who: ['owner'],
      body: nothing,
      answer() {
        const refuse = (code: string) => refused(409, 'no update begins now', { code, status: status() })
        if (kind !== 'server') return refuse('unavailable')
        if (updates.isGoing()) return refuse('running')
        if (updates.newest() === updates.current()) return refuse('up-to-date')
        updates.begin()
        return answered({ status: status() }, { status: 202 })
      },
    }),
    row({ at: 'GET /api/updates/engines', who: ['owner', 'member'], answer: updates.engines }),
    row({
      at: 'POST /api/updates/engines',
      who: ['owner'],
      body: nothing,
      answer() {
        updates.updateEngines()
        return updates.engines()
      },
    }),
    row({
      at: 'POST /api/updates/hold',
      who: ['owner'],
      body: holder,
      answer({ body }) {
        const busy = turns.underWay()
        if (busy > 0) return refused(409, 'chats run here', { busy })
        const heldBy = updates.hold(body.by)
        return heldBy ? refused(409, 'another updater is at it', { heldBy }) : { held: true }
      },
    }),
    row({
      at: 'DELETE /api/updates/hold',
      who: ['owner'],
      body: holder,
      answer: ({ body }) => updates.letGo(body.by),
    }),
  ]
}
