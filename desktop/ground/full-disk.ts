import { rmSync, statfsSync, writeFileSync } from 'node:fs'
import { constants } from 'node:os'
import { join } from 'node:path'
import type { Hub } from '../../platform/hub.ts'
import type { NativeText } from './words/native-text.ts'

/**
 * Whether something failed because the disk is full, or the person's share of it, whatever it calls that itself. Node.js
 * has no name for the second.
 */
export function isNoRoom(error: unknown): boolean {
  const { code, errno, cause } = Object(error)
  return code === 'ENOSPC' || errno === -constants.errno.EDQUOT || (cause !== undefined && isNoRoom(cause))
}

/** An error as the person reads it: the system's own words for a full disk say nothing to most people. */
export const toldError = (error: unknown, t: NativeText): string =>
  isNoRoom(error) ? t('native.common.diskFull') : (error as Error).message

/** Pages show why something was refused. */
export const withToldErrors = (hub: Hub, t: NativeText): Hub => ({
  ...hub,
  answer: (channel, run) =>
    hub.answer(channel, async (...asked) => {
      try {
        return await run(...asked)
      } catch (error) {
        throw isNoRoom(error) ? new Error(toldError(error, t), { cause: error }) : error
      }
    }),
})

/** How many bytes the disk of a folder still takes. */
export function roomAt(folder: string): number {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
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
