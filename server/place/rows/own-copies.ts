import * as v from 'valibot'
import { MOVE_BOT_PARTS } from '../../../desktop/moves/cloud-send/kinds.ts'
import { type Rows, refused, row } from '../../http.ts'
import type { Automation, Run } from '../../workspace/automations.ts'
import { automation, entry } from '../../workspace/usable.ts'
import type { Place } from '../place.ts'

const KEY = /^(?<kind>routine|call|webhook|app-event|imported-skill|library-skill|bot):(?<id>[\w-]{1,128})$/
const keyOf = (text: string | null) => KEY.exec(text ?? '')?.groups as { kind: string; id: string } | undefined
const isSkill = (kind: string) => kind === 'imported-skill' || kind === 'library-skill'
const MOVE_FIELDS: ReadonlySet<string> = new Set(Object.values(MOVE_BOT_PARTS).flat())
const SHOWN_RUNS = 1_000

const taken = v.object({
  v: v.literal(1),
  key: v.string(),
  record: v.looseObject({}),
  runs: v.optional(v.array(entry)),
})

/** Things that go from place to place as each keeps them: automations, skills for all bots, and some fields of a bot. */
export const rows: Rows<Place> = ({ name, dataDir, automations, workspace: { bots, chats, sharedSkills } }) => {
  function copyOf({ kind, id }: { kind: string; id: string }) {
    if (kind === 'bot') return { record: bots.get(id), computer: name }
    if (isSkill(kind)) return { record: sharedSkills(kind).get(id) }
    const record = automations.get(`${kind}:${id}`)
    const runs = kind === 'routine' ? automations.pastRuns(`${kind}:${id}`, SHOWN_RUNS) : undefined
    return { record, runs, changedAt: record?.changedAt, confined: record?.confined === true }
  }

  /** Nobody has talked to this place's own first bot yet: the person's takes its turn, and there aren't two of one name. */
  function giveWay(to: string) {
    const own = bots.all().find(({ id, defaultBot }) => defaultBot && id !== to)
    if (!own || own.name !== bots.get(to)?.name || chats.all().some(({ bot, leaf }) => bot === own.id && leaf)) return
    bots.remove(own.id)
    chats.remove(own.threadId)
  }

  return [
    row({
      at: 'GET /api/cloud-send/kind',
      who: ['owner'],
      answer({ query }) {
        const key = keyOf(query.get('key'))
        const copy = key && copyOf(key)
        return copy?.record ? { v: 1, dataDir, ...copy } : refused(404, 'there is no such thing')
      },
    }),
    row({
      at: 'PUT /api/cloud-send/kind',
      who: ['owner'],
      body: taken,
      answer({ body: { key: text, record, runs } }) {
        const key = keyOf(text)
        if (!key) return refused(400, 'nothing of this kind is kept here')
        const { kind, id } = key
        if (isSkill(kind)) {
          sharedSkills(kind).put({ ...record, id })
        } else if (kind === 'bot') {
          if (record.defaultBot) giveWay(id)
          // A place has one bot that new people meet first, and keeps its own.
          const hasDefault = bots.all().some((bot) => bot.defaultBot && bot.id !== id)
          const fields = Object.entries(record).filter(
            ([field]) => MOVE_FIELDS.has(field) && !(field === 'defaultBot' && hasDefault),
          )
          if (!bots.change(id, Object.fromEntries(fields))) return refused(404, 'there is no such bot')
        } else {
          const given = v.parse(automation, record)
          if (!bots.get(given.botId)) return refused(409, 'its bot isn’t here')
          automations.take({ ...given, id: text } as unknown as Automation, runs as unknown as Run[])
        }
        return { ok: true }
      },
    }),
    row({
      at: 'DELETE /api/cloud-send/kind',
      who: ['owner'],
      answer({ query }) {
        const key = keyOf(query.get('key'))
        if (key?.kind !== 'app-event') return refused(400, 'only an app’s events are let go of')
        automations.remove(`${key.kind}:${key.id}`)
        return { ok: true }
      },
    }),
  ]
}
