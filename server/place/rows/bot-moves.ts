import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import { createBotFiles } from '../../workspace/bot-files.ts'
import type { Bot } from '../../workspace/bots.ts'
import type { Place } from '../place.ts'

const asked = v.object({
  v: v.literal(1),
  /** A server of the person's own and this computer know some of them by longer names. */
  state: v.pipe(
    v.string(),
    v.transform((word) => word.replace(/^place-/, '')),
    v.picklist(['moving', 'moved', 'returning', 'arrived', 'back']),
  ),
  team: v.object({ id, name: v.string() }),
  on: v.optional(v.array(v.string()), []),
  /** Which Cloud its line leads to. */
  cloud: v.optional(v.string()),
  /** It goes on by itself unless this is asked again. */
  lapse: v.optional(v.literal(true)),
})
/** The longest list of a bot's files. */
const FILES_MAX = 200_000

/** One bot leaves for another place, or comes back from it, while the others go on. */
export const rows: Rows<Place> = ({ dataDir, control, sharedWith, workspace: { bots }, travellers, stop }) => {
  const files = createBotFiles({ dataDir, diskFull: () => control.state().fullDisk })
  const noBot = () => refused(404, 'there is no such bot')
  const elsewhere = (more?: object) => refused(409, 'the bot lives elsewhere', more)
  const stopped = () => refused(409, 'this place has stopped for its bots to leave')

  function change(bot: Bot, { state, team, on, cloud, lapse }: v.InferOutput<typeof asked>) {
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
        const held = travellers.hold(bot, { state, team, cloud, lapse })
        if ('busy' in held) return refused(409, `${bot.name} is still answering`, held)
        if ('held' in held) return refused(409, `${bot.name} isn’t held for that move`, held)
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
        const begins = body.state === 'moving' || body.state === 'returning'
        if (begins && sharedWith() > 0) return refused(409, 'other people use this place', { shared: true })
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
        travellers.letGo(bot)
        return { ok: true }
      },
    }),
    row({
      at: 'GET /api/bot-moves/:bot/size',
      who: ['owner'],
      async answer({ path: { bot = '' } }) {
        const mine = await files.list([bot])
        const bytes = mine.reduce((sum, { size }) => sum + size, 0)
        return { bytes, files: mine.length, cap: FILES_MAX, overCap: mine.length > FILES_MAX }
      },
    }),
  ]
}
