import { closeSync, openSync, rmSync, statfsSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** By the kernel's numbers: NFS, and SMB by its two. */
const NETWORK_DISKS = [0x6969, 0xff534d42, 0xfe534d42]
/** What SQLite says of a lock that somebody else has, and of a disk without locks. */
export const BUSY = 5

/** Such a disk tells nobody what other computers change. */
export const isNetworkDisk = (folder: string) => NETWORK_DISKS.includes(statfsSync(folder).type)

/** A network disk may know no locks, or have lost the service for them. Each file there then looks as if somebody had it. */
export function knowsLocks(folder: string): boolean {
  if (!isNetworkDisk(folder)) return true
  const file = join(folder, `.lock-${process.pid}`)
  try {
    closeSync(openSync(file, 'wx', 0o600))
    using own = new DatabaseSync(file)
    own.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return true
  } catch (error) {
    return Object(error).errcode !== BUSY
  } finally {
    rmSync(file, { force: true })
  }
}
