import { join } from 'node:path'
import { readMoves } from '../moves/bot-moves/move-record.ts'
import { createMoveTable, travellersOf } from '../moves/bot-moves/move-table.ts'
import { moveFile } from '../moves/one-home/move-file.ts'
import type { Ground } from './ground.ts'

/** Every kind of move by its own file, so that none of them has to be loaded to know which bots it carries. */
export function openMoveTable({ shell: { life }, log }: Pick<Ground, 'shell' | 'log'>) {
  const travellersIn = (name: string) => {
    const file = moveFile({ path: join(life.folder('data'), name), log })
    return () => travellersOf(readMoves(file.read()))
  }
  return createMoveTable({
    team: { travellers: travellersIn('team-moves.json') },
  })
}
