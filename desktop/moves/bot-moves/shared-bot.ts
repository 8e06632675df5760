import type { HomeHere } from '../one-home/needs.ts'
import { heldBot } from './held-bot.ts'
import type { MoveSides } from './move-engine.ts'
import type { BotMove } from './move-record.ts'

/** This computer, as far as it and My Cloud take turns with the same bots. */
export interface SharedHere {
  readonly local: Pick<HomeHere, 'call' | 'frozen'>
  isSharing(): boolean
  /** Settles once My Cloud has all that was done here. */
  catchUp(): Promise<void>
}

/**
 * A bot of My Cloud's that this computer has too, while they share their bots. It leaves both: otherwise it would go on
 * here, or on My Cloud as soon as the app closes.
 */
export function sharedBot(
  move: BotMove,
  there: Parameters<typeof heldBot>[1],
  shared: () => Promise<SharedHere>,
): Pick<MoveSides, 'hold' | 'letGo' | 'leaveLine'> {
  const { bot, team } = move
  const onMyCloud = heldBot(move, there)
  const onThisComputer = heldBot(move, async () => (await shared()).local)

  /** "held" for this very move. Another one has nothing to do with the bot's copy here. */
  async function standsHere(): Promise<'works' | 'held' | undefined> {
    const { local } = await shared()
    // That copy is no more than what a move left behind.
    if (await local.frozen()) return undefined
    const { ok, own, status, body } = await local.call('GET', `/api/bot-moves/${bot.id}`)
    if (own && status === 404) return undefined
    if (!ok) throw new Error('Marlzelk on this computer did not answer.')
    const { movedTo } = Object(body)
    return movedTo ? (movedTo.team?.id === team.id ? 'held' : undefined) : 'works'
  }

  return {
    async hold() {
      const here = await shared()
      const stands = await standsHere()
      const isShared = stands === 'held' || (stands === 'works' && here.isSharing())
      const mine = isShared ? await onThisComputer.hold() : { held: [] }
      if ('busy' in mine) return mine
      if (isShared) await here.catchUp()
      const theirs = await onMyCloud.hold()
      return 'busy' in theirs ? theirs : { held: [...new Set([...mine.held, ...theirs.held])] }
    },
    async letGo() {
      await onMyCloud.letGo()
      if ((await standsHere()) === 'held') await onThisComputer.letGo()
    },
    async leaveLine() {
      if ((await standsHere()) === 'held') await onThisComputer.leaveLine()
      await onMyCloud.leaveLine()
    },
  }
}
