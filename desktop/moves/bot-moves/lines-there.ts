import * as v from 'valibot'
import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { noAnswerHere } from '../cloud-send/source.ts'
import { botsOf, choiceIn, type Notes } from './chosen-record.ts'
import type { BotMove } from './move-record.ts'
import { refusal } from './refusal.ts'

const said = cleaner(
  v.object({
    held: lenient(v.boolean()),
    movedTo: lenient(
      v.looseObject({ back: lenient(v.literal(true)), team: lenient(v.looseObject({ id: lenient(v.string()) })) }),
    ),
  }),
)
const route = (bot: string) => `/api/bot-moves/${bot}`

interface Needs {
  readonly notes: Notes
  readonly session: () => Promise<Pick<OwnerSession, 'call'>>
  /** This computer's id; without one My Cloud has no lines that lead here. */
  readonly installation: () => Promise<string | null>
  /** What My Cloud calls this computer. */
  readonly computer: () => Promise<string>
  readonly log: Log
}

/**
 * Bots that came here from My Cloud left a line there, and go back onto it. The line is live there before this computer's
 * bot becomes one: at no moment has the person only two lines.
 */
export function linesThere(move: BotMove, { notes, session, installation, computer, log }: Needs) {
  const mine = () => choiceIn(notes.now(move))
  const here = async () => {
    const id = await installation()
    return id ? { id: `computer-${id}`, name: await computer() } : undefined
  }
  const keep = (returning: ReadonlySet<string>, linesThere?: ReadonlySet<string>) =>
    notes.note(move, { returning: listed(returning), ...(linesThere && { linesThere: listed(linesThere) }) })
  const post = (cloud: Pick<OwnerSession, 'call'>, bot: string, body: object) =>
    cloud.call('POST', route(bot), { v: 1, ...body })

  return {
    /** Before each copy. From then on My Cloud takes this computer's copy for the newer one. */
    async hold() {
      const team = await here()
      if (!team) return
      const cloud = await session()
      const known = mine()
      const returning = new Set(known.returning)
      const lines = new Set(known.linesThere)
      for (const { id } of botsOf(notes.now(move))) {
        const answer = await post(cloud, id, { state: 'returning', team })
        const { ok, own, status } = answer
        if (ok && said(answer.body)?.movedTo?.back) {
          returning.add(id)
          lines.add(id)
        } else if (lines.has(id) && own && (status === 404 || status === 409)) {
          returning.delete(id)
          lines.delete(id)
        } else if (lines.has(id) || !(ok || (own && [400, 404, 409].includes(status)))) {
          throw refusal(answer, 'My Cloud did not answer.')
        } else {
          continue
        }
        // At once: whatever ends this pass, what is held there stays known.
        keep(returning, lines)
      }
    },

    /** At the switch. */
    async makeLive() {
      const { returning = [] } = mine()
      if (!returning.length) return
      const team = await here()
      // Gone on without, the bots would be a line at both ends.
      if (!team) throw noAnswerHere()
      const cloud = await session()
      const arrive = (id: string) => post(cloud, id, { state: 'arrived', team, on: [] })
      for (const id of returning) {
        let answer = await arrive(id)
        if (isNotHeld(answer)) {
          const line = await cloud.call('GET', route(id))
          // An earlier try made it live.
          if (line.ok && !said(line.body)?.movedTo) continue
          const held = await post(cloud, id, { state: 'returning', team })
          if (held.ok) answer = await arrive(id)
        }
        if (!answer.ok) throw refusal(answer, 'My Cloud did not take the bot back.')
      }
    },

    /** Once a pass failed, or the move was called off: the lines are there as they were. */
    async letGo() {
      const now = notes.now(move)
      const { returning = [], dropped } = choiceIn(now)
      const isOver = dropped || (now.phase === 'copy' && (now.retryAt !== undefined || now.stopped))
      if (!returning.length || !isOver || now.phase === 'switch' || now.phase === 'done' || now.teamDone) return
      const team = await here()
      if (!team) return
      try {
        const cloud = await session()
        const kept = new Set<string>()
        for (const id of returning) if (!(await isFree(cloud, id, team.id))) kept.add(id)
        keep(kept)
      } catch (error) {
        log(`bot move: My Cloud's lines are let go of later (${reasonOf(error)})`)
      }
    },
  }
}

/** Whether My Cloud holds this line for nobody here any more. */
async function isFree(cloud: Pick<OwnerSession, 'call'>, bot: string, here: string): Promise<boolean> {
  try {
    const line = await cloud.call('GET', route(bot))
    if (!line.ok) return line.own && line.status === 404
    const { back, team } = said(line.body)?.movedTo ?? {}
    // Another computer's is not this one's to let go of.
    if (!back || team?.id !== here) return true
    const { ok, own, status } = await cloud.call('DELETE', route(bot))
    return ok || (own && (status === 404 || status === 409))
  } catch {
    return false
  }
}

const isNotHeld = ({ status, body }: CloudAnswer) => status === 409 && said(body)?.held === false
const listed = (ids: ReadonlySet<string>) => (ids.size ? [...ids] : undefined)
