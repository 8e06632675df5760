import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { HomeHere } from './needs.ts'

const answerForm = cleaner(v.object({ answered: v.literal(true) }))
const botList = cleaner(v.object({ bots: v.array(v.looseObject({})) }))

/** Before anything moves, the person says which bots go. */
export function createFirstChoice({
  file,
  local,
}: {
  readonly file: JsonFile
  readonly local: Pick<HomeHere, 'json'>
}) {
  return {
    /** Whether it has still to be made. With one bot beside the default one there is nothing to choose. */
    async isOpen(): Promise<boolean> {
      if (answerForm(file.read())) return false
      const bots = botList(await local.json('/api/bots?messages=0'))?.bots ?? []
      return bots.filter(({ defaultBot, hidden, movedTo }) => !defaultBot && !hidden && !movedTo).length > 1
    },
  }
}
