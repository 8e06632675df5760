import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import type { Place } from '../place.ts'
import { newCode } from '../sessions.ts'

const movesIn = v.object({
  v: v.literal(1),
  bot: v.object({ id, name: v.string(), threadId: v.optional(id) }),
  label: v.optional(v.string(), 'you'),
})
const profile = v.object({
  name: v.optional(v.pipe(v.string(), v.maxLength(120))),
  avatarUrl: v.optional(v.string()),
  /** Only what is empty, and each field once. */
  fillEmpty: v.optional(v.boolean(), false),
})
const FIELDS = ['name', 'avatarUrl'] as const
interface Profile {
  readonly id: 'me'
  readonly name?: string | undefined
  readonly avatarUrl?: string | undefined
  readonly seeded: readonly string[]
}
/** Long enough for the longest pass. */
const GUEST_MS = 24 * 3_600_000

/** A team's Cloud: bots of its people move in, and each person has a profile there. */
export const rows: Rows<Place> = ({ kind, workspace: { bots, store }, sessions, travellers, random }) => {
  if (kind !== 'team') return []
  const profiles = store.records<Profile>('profile')
  const me = () => profiles.get('me') ?? { id: 'me', seeded: [] }

  return [
    row({
      at: 'POST /api/team-move-in',
      who: ['owner', 'member'],
      body: movesIn,
      answer({ body: { bot, label } }) {
        const known = bots.get(bot.id)
        if (known && !travellers.movedTo(bot.id)) return { done: true, name: known.name }
        const isTaken = bots.all().some(({ id, name }) => id !== bot.id && name === bot.name)
        const { name } = travellers.expect({ ...bot, name: isTaken ? `${bot.name} (${label})` : bot.name }, label)
        const guest = sessions.redeem(
          sessions.allow(newCode(random), { role: 'guest', sessionMs: GUEST_MS, bot: bot.id }),
          `${bot.name} moves in`,
        )
        return { token: guest?.token, name }
      },
    }),
    row({
      at: 'POST /api/team-move-in/:id/done',
      who: [],
      body: v.object({ v: v.literal(1), on: v.array(v.string()) }),
      answer: ({ path: { id = '' }, body }) =>
        travellers.arrive(id, body.on) ? { ok: true } : refused(409, 'the bot has not come yet'),
    }),
    row({ at: 'GET /api/me', who: ['owner', 'member'], answer: me }),
    row({
      at: 'PUT /api/me',
      who: ['owner', 'member'],
      body: profile,
      answer({ body: { fillEmpty, ...given } }) {
        const before = me()
        const filled = FIELDS.filter(
          (field) => given[field] && !(fillEmpty && (before[field] || before.seeded.includes(field))),
        )
        const fresh = Object.fromEntries(filled.map((field) => [field, given[field]]))
        const seeded = fillEmpty ? [...before.seeded, ...filled] : before.seeded
        profiles.put({ ...before, ...(fillEmpty ? fresh : given), seeded })
        return { filled }
      },
    }),
  ]
}
