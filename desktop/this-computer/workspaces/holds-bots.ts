import { join } from 'node:path'
import * as v from 'valibot'
import { jsonFile } from '../../ground/json-file.ts'

const bot = v.looseObject({ id: v.string(), hidden: v.optional(v.unknown()), movedTo: v.optional(v.unknown()) })

/** Whether a workspace has a bot that the person sees and that hasn't moved away. */
export function holdsBots(folder: string): boolean {
  try {
    const bots = jsonFile(join(folder, 'bots.json')).read()
    return Array.isArray(bots) && bots.some((one) => v.is(bot, one) && !one.hidden && !one.movedTo)
  } catch {
    return false // There is none.
  }
}
