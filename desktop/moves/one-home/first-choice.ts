import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import type { HomeHere } from './needs.ts'

const answerForm = cleaner(v.object({ answered: v.literal(true) }))

/** A bot of this computer's that the person can send to My Cloud. */
interface ChoosableBot {
  readonly id: string
  readonly name: string
}

/** Before anything moves, the person says which bots go. */
export function createFirstChoice({
  file,
  local,
}: {
  readonly file: JsonFile
  readonly local: Pick<HomeHere, 'json'>
}) {
  /** Every place has a default bot of its own, which stays. */
  async function bots(): Promise<readonly ChoosableBot[]> {
    const listed = readCloudBots(await local.json('/api/bots?messages=0'))
    return listed
      .filter(({ defaultBot, hidden, movedTo }) => !defaultBot && !hidden && !movedTo)
      .map(({ id, name }) => ({ id, name }))
  }

  return {
    bots,
    /** Whether it has still to be made. With one bot beside the default one there is nothing to choose. */
    isOpen: async () => !answerForm(file.read()) && (await bots()).length > 1,
    /** It is made, and never asked for again. */
    answer: () => file.write({ v: 1, answered: true }),
  }
}
export type FirstChoice = ReturnType<typeof createFirstChoice>
