import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { type BotMove, readMoves } from './move-record.ts'

/** Where all of them go. */
export const MY_CLOUD = { id: 'my-cloud', name: 'My Cloud' } as const

const ids = lenient(listOf(v.string(), 10_000))

/** What a move of chosen bots notes beside what every move does. */
const choice = v.object({
  account: lenient(v.string()),
  cloud: lenient(v.object({ origin: v.string(), id: lenient(v.string()) })),
  /** The person wants none of the bots' folders lent. */
  keepFolders: lenient(v.literal(false)),
  /** Why the person's Clouds may still run no commands here, though they were allowed to with this move. */
  commandsError: lenient(v.string()),
  /** The person called it off, or everything moves instead. */
  dropped: lenient(v.literal(true)),
  /** Folders that My Cloud has still to be lent. */
  lend: ids,
  /** Bots whose lines My Cloud holds for them to come back onto. */
  returning: ids,
  /** Every line that it ever held for this move: such a line is there. */
  linesThere: ids,
})
type Choice = v.InferOutput<typeof choice>
const read = cleaner(choice)
export const choiceIn = (move: BotMove): Choice => read(move) ?? {}

export const botsOf = ({ bot, bots = [bot] }: BotMove): readonly BotMove['bot'][] => bots

/** What the chosen bots' moves write down beside the engine's own steps. */
export function createNotes({ journal, changed }: { readonly journal: JsonFile; readonly changed: () => void }) {
  const moves = () => readMoves(journal.read())
  /** Gives each move anew, or nothing for one that goes. The file is only written when something changed. */
  function edit(next: (move: BotMove) => BotMove | undefined) {
    const before = moves()
    const after = before.flatMap((move) => next(move) ?? [])
    if (after.length === before.length && after.every((move, at) => move === before[at])) return
    journal.write({ v: 1, moves: after })
    changed()
  }
  return {
    moves,
    edit,
    /** The move as it stands now, or as it last stood. */
    now: (move: BotMove) => moves().find(({ bot }) => bot.id === move.bot.id) ?? move,
    note: ({ bot }: BotMove, fields: Partial<Choice & BotMove>) =>
      edit((move) => (move.bot.id === bot.id ? ({ ...move, ...fields } as BotMove) : move)),
  }
}
export type Notes = ReturnType<typeof createNotes>
