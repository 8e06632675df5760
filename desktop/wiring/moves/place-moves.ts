import { existsSync } from 'node:fs'
import type { Sender } from '../../../platform/hub.ts'
import { onFirstUse } from '../../ground/first-use.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { PlaceMovesNeeds } from './open-place-moves.ts'

const CHANNELS = [
  ...(['place-move:state', 'place-move:facts', 'place-move:start', 'place-move:cancel'] as const),
  ...(['place-move:retry', 'place-move:seen', 'place-move:open'] as const),
]

/** Single bots on their way between this computer and the person's other places. */
export function wirePlaceMoves(needs: PlaceMovesNeeds) {
  const { shell, path, senders, log } = needs
  const journal = path('place-moves.json')

  /** The launch doesn't wait for all this to load. */
  const { open, opening, opened } = onFirstUse(async () => {
    const { openPlaceMoves } = await import('./open-place-moves.ts')
    return openPlaceMoves(needs)
  })

  /** Nothing loads for moves that are over and have been told of. */
  async function goOn() {
    if (!opening()) {
      const [{ moveFile }, { readMoves }] = await Promise.all([
        import('../../moves/one-home/move-file.ts'),
        import('../../moves/bot-moves/move-record.ts'),
      ])
      const moves = readMoves(moveFile({ path: journal, log }).read())
      if (moves.every(({ phase, reported }) => phase === 'done' && reported)) return
    }
    const { moves } = await open()
    await moves.kick()
  }

  for (const channel of CHANNELS) {
    shell.hub.answer(channel, async (from: Sender, ...given) => {
      const isHere = senders.cloudPageAsking(from) === 'local'
      if (!isHere && channel === 'place-move:state') return { on: false, places: [], moves: [] }
      if (!isHere) throw new Error(`${channel} is only available on this computer's page`)
      const { pages } = await open()
      return pages[channel](...given)
    })
  }

  return {
    /** A bot is on its way, for which the app needs the account that is signed in. */
    underWay: () => opened()?.moves.underWay() === true,
    livesAt: async (server: string, bot: string) => (await open()).livesAt(server, bot),
    /** All bots go together instead. One at its switch goes on. */
    cancelAll() {
      for (const { bot } of opened()?.moves.moving() ?? []) opened()?.moves.cancel(bot.id)
    },
    /** Something may have changed for a move: the places, the sign-in, or where all bots go. */
    look() {
      if (opening() || existsSync(journal)) goOn().catch((error) => log(`place move: ${reasonOf(error)}`))
    },
    /** The app ends. */
    letGo: async () => opened()?.moves.letGoAndClose(),
  }
}
