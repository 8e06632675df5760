import { readMoves } from '../../moves/bot-moves/move-record.ts'
import { createMoveTable, travellersOf } from '../../moves/bot-moves/move-table.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import { decidesHome, onlyWaits, phaseIn } from '../../moves/one-home/phases.ts'
import { readHomeChoice } from '../../moves/own-home/home-choice.ts'
import type { Ground } from '../ground.ts'

/** Every kind of move by its own file, so that none of them has to be loaded to know which bots it carries. */
export function openMoveTable({ path, log }: Pick<Ground, 'path' | 'log'>) {
  const file = (name: string) => moveFile({ path: path(name), log })
  const travellersIn = (name: string) => {
    const journal = file(name)
    return () => travellersOf(readMoves(journal.read()))
  }
  const [toCloud, toServer, choice] = [file('one-home.json'), file('own-home.json'), file('own-home-choice.json')]
  const everything = () => decidesHome(phaseIn(toCloud.read()))
  return createMoveTable({
    everything: { travellers: () => [], decides: everything, after: ['server'] },
    /** Some of it may be on My Cloud already. */
    everythingNow: { travellers: () => [], decides: () => everything() && !onlyWaits(toCloud.read(), Date.now()) },
    /** Everything goes to a server of the person's own. */
    server: {
      travellers: () => [],
      decides: () => readHomeChoice(choice.read()) !== null || decidesHome(phaseIn(toServer.read())),
      after: ['everything'],
    },
    chosen: { here: true, after: ['everything', 'server'], travellers: travellersIn('bot-moves.json') },
    place: { here: true, after: ['everythingNow', 'server'], travellers: travellersIn('place-moves.json') },
    /** A bot that My Cloud shares with this computer is held here, too. */
    team: { here: true, travellers: travellersIn('team-moves.json') },
  })
}
