import { join } from 'node:path'
import { readMoves } from '../moves/bot-moves/move-record.ts'
import { createMoveTable, travellersOf } from '../moves/bot-moves/move-table.ts'
import { readJournal } from '../moves/one-home/journal.ts'
import { moveFile } from '../moves/one-home/move-file.ts'
import type { Ground } from './ground.ts'

/** Every kind of move by its own file, so that none of them has to be loaded to know which bots it carries. */
export function openMoveTable({ shell: { life }, log }: Pick<Ground, 'shell' | 'log'>) {
  const file = (name: string) => moveFile({ path: join(life.folder('data'), name), log })
  const travellersIn = (name: string) => {
    const journal = file(name)
    return () => travellersOf(readMoves(journal.read()))
  }
  const everything = file('one-home.json')
  return createMoveTable({
    everything: {
      travellers: () => [],
      decides() {
        const phase = readJournal(everything.read())?.phase
        return phase !== undefined && phase !== 'back'
      },
    },
    chosen: { here: true, after: ['everything'], travellers: travellersIn('bot-moves.json') },
    place: { here: true, after: ['everything'], travellers: travellersIn('place-moves.json') },
    team: { travellers: travellersIn('team-moves.json') },
  })
}
