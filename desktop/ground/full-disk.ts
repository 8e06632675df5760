import { rmSync, writeFileSync } from 'node:fs'
import { constants } from 'node:os'
import { join } from 'node:path'

const { ENOSPC, EDQUOT } = constants.errno

/** Whether something failed because the disk is full, or the person's share of it. Node.js has no name for the second. */
export const isNoRoom = (error: unknown): boolean => [ENOSPC, EDQUOT].includes(-(Object(error).errno ?? 0))

/** Whether a folder takes no more, not even a small file. */
export function isFull(folder: string): boolean {
  const file = join(folder, `.room-${process.pid}`)
  try {
    writeFileSync(file, 'x'.repeat(4096), { flag: 'wx', mode: 0o600 })
    return false
  } catch (error) {
    return isNoRoom(error)
  } finally {
    rmSync(file, { force: true })
  }
}
