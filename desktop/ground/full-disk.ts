import { rmSync, writeFileSync } from 'node:fs'
import { constants } from 'node:os'
import { join } from 'node:path'

/** Whether something failed because the disk is full, or the person's share of it. Node.js has no name for the second. */
export function isNoRoom(error: unknown): boolean {
  const { code, errno } = Object(error)
  return code === 'ENOSPC' || errno === -constants.errno.EDQUOT
}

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
