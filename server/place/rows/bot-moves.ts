import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const asked = v.object({
  v: v.literal(1),
  state: v.picklist(['moving', 'moved']),
  team: v.object({ id, name: v.string() }),
})

/** One bot leaves for another place while the others go on. */
export const rows: Rows<Place> = ({ workspace: { bots }, travellers }) => {
  const noBot = () => refused(404, 'there is no such bot')
  return [
    row({
      at: 'GET /api/bot-moves/:bot',
      who: ['owner'],
      answer: ({ path: { bot = '' } }) => (bots.get(bot) ? { movedTo: travellers.movedTo(bot) } : noBot()),
    }),
    row({
      at: 'POST /api/bot-moves/:bot',
      who: ['owner'],
      body: asked,
      answer({ path, body }) {
        const bot = bots.get(path.bot ?? '')
        if (!bot) return noBot()
        const held = travellers.hold(bot, body)
        if ('busy' in held) return refused(409, `${bot.name} is still answering`, held)
        if ('elsewhere' in held) return refused(409, `${bot.name} went to ${held.elsewhere.team.name}`)
        return held
      },
    }),
    row({
      at: 'DELETE /api/bot-moves/:bot',
      who: ['owner'],
      answer({ path: { bot = '' } }) {
        if (!bots.get(bot)) return noBot()
        return travellers.letGo(bot) ? { ok: true } : refused(409, 'the bot lives elsewhere')
      },
    }),
  ]
}
