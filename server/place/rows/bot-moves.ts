import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Bot } from '../../workspace/bots.ts'
import type { Place } from '../place.ts'

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const asked = v.object({
  v: v.literal(1),
  state: v.picklist(['moving', 'moved', 'returning', 'arrived', 'back']),
  team: v.object({ id, name: v.string() }),
  on: v.optional(v.array(v.string()), []),
})

/** One bot leaves for another place, or comes back from it, while the others go on. */
export const rows: Rows<Place> = ({ workspace: { bots }, travellers, stop }) => {
  const noBot = () => refused(404, 'there is no such bot')
  const elsewhere = (more?: object) => refused(409, 'the bot lives elsewhere', more)
  const stopped = () => refused(409, 'this place has stopped for its bots to leave')

  function change(bot: Bot, { state, team, on }: v.InferOutput<typeof asked>) {
    switch (state) {
      case 'returning': {
        const movedTo = travellers.expectBack(bot.id, team)
        return movedTo ? { movedTo } : elsewhere()
      }
      case 'arrived': {
        const known = travellers.movedTo(bot.id)
        if (!known?.back || known.team.id !== team.id) return elsewhere({ held: false })
        travellers.arrive(bot.id, on)
        return { ok: true }
      }
      case 'back':
        return travellers.takeBack(bot.id, team) ? { ok: true } : elsewhere()
      default: {
        const held = travellers.hold(bot, { state, team })
        if ('busy' in held) return refused(409, `${bot.name} is still answering`, held)
        if ('elsewhere' in held) return refused(409, `${bot.name} went to ${held.elsewhere.team.name}`)
        return held
      }
    }
  }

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
        return stop.on() ? stopped() : change(bot, body)
      },
    }),
    row({
      at: 'DELETE /api/bot-moves/:bot',
      who: ['owner'],
      answer({ path: { bot = '' } }) {
        if (!bots.get(bot)) return noBot()
        if (stop.on()) return stopped()
        return travellers.letGo(bot) ? { ok: true } : elsewhere()
      },
    }),
  ]
}
