import * as v from 'valibot'
import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'

/** The Cloud keeps a turn for ten minutes after each ask. */
const RENEW_MS = 180_000
const NAME_MAX = 120
const ROUTE = '/api/cloud-send/lease'
const named = cleaner(v.object({ label: v.string() }))

/** One computer's turn to move into a Cloud. */
export interface LeaseUser {
  /** Nothing once this computer has the turn, or where there are no turns; otherwise who has it. */
  take(): Promise<{ readonly name: string } | null>
  release(): Promise<void>
}

/** Asks a Cloud for this computer's turn, and keeps it for as long as any of its moves needs it. */
export function createMoveLease({
  session,
  holder,
  label,
  clock = realClock,
  log,
}: {
  readonly session: () => Promise<OwnerSession>
  /** This computer's id; nothing while it isn't known yet. */
  readonly holder: () => Promise<string | null>
  readonly label: () => Promise<string>
  readonly clock?: Clock
  readonly log: Log
}) {
  const moving = new Set<object>()
  let held: string | undefined
  let name = ''
  let stopRenewing = () => {}
  /** What My Cloud may still hear. */
  let asking: Promise<unknown> = Promise.resolve()

  return {
    held: () => held !== undefined,
    /** One of this computer's moves. The turn goes to the next computer once the last of them has let go. */
    user(): LeaseUser {
      const me = {}
      return {
        async take() {
          const id = await holder()
          if (!id) return null
          name = (await label().catch(() => '')).trim().slice(0, NAME_MAX) || name
          moving.add(me)
          const asked = ask({ holder: id, label: name })
          asking = Promise.allSettled([asking, asked])
          const answer = await asked
          if (answer.own && answer.status === 409) {
            moving.delete(me)
            stopRenewing()
            held = undefined
            return { name: (named(answer.body)?.label ?? '').trim().slice(0, NAME_MAX) }
          }
          // A Cloud that knows no turns lets everybody go on.
          if (!answer.ok) return null
          if (held === undefined) renewLater()
          held = id
          return null
        },
        async release() {
          if (!moving.delete(me) || moving.size > 0) return
          // One that is still on its way would take the turn back.
          await asking
          if (moving.size > 0) return
          const id = held
          held = undefined
          stopRenewing()
          if (id) await ask({ holder: id, release: true }).catch(() => {})
        },
      }
    },
  }

  async function ask(body: object) {
    return (await session()).call('POST', ROUTE, { v: 1, ...body })
  }

  function renewLater() {
    stopRenewing = clock.after(RENEW_MS, () => {
      if (held === undefined) return
      asking = ask({ holder: held, label: name }).then(
        ({ own, status }) => {
          if (own && status === 409) log("one home: another computer took My Cloud's move lease")
        },
        () => {},
      )
      renewLater()
    })
  }
}
