import { join } from 'node:path'
import { jsonFile } from '../../ground/json-file.ts'
import { copiedTo } from '../../moves/one-home/this-computer.ts'
import { thisMachine } from '../../this-computer/lease/machine.ts'
import { machineId } from '../../this-computer/lease/machine-identity.ts'

/** This machine, where the bots' folder was copied to it. The folder's first machine is noted in it. */
export const copiedHere = (folder: string) =>
  copiedTo(machineId(thisMachine), jsonFile(join(folder, 'desktop-machine.json')))

/** With whose Cloud the bots of a folder are shared, as it says itself. */
export const sharedNote = (folder: string) => jsonFile(join(folder, 'desktop-shared.json'))

/** It says that they are shared with nobody's. One that an earlier version of the app used says nothing. */
export function isUnshared(folder: string) {
  try {
    return sharedNote(folder).read() === null
  } catch {
    return false
  }
}
