import { join } from 'node:path'
import { jsonFile } from '../ground/json-file.ts'
import { copiedTo } from '../moves/one-home/this-computer.ts'
import { thisMachine } from '../this-computer/lease/machine.ts'
import { machineId } from '../this-computer/lease/machine-identity.ts'

/** This machine, where the bots' folder was copied to it. The folder's first machine is noted in it. */
export const copiedHere = (folder: string) =>
  copiedTo(machineId(thisMachine), jsonFile(join(folder, 'desktop-machine.json')))

/** With whose Cloud the bots of a folder are shared, as it says itself. */
export const sharedNote = (folder: string) => jsonFile(join(folder, 'desktop-shared.json'))

/** The account whose Cloud that is. */
export function sharedBy(folder: string): string | undefined {
  try {
    return Object(sharedNote(folder).read()).account
  } catch {
    return undefined
  }
}
