import { constants } from 'node:os'

/** SQLite's words for a full disk, and for a write that failed: that is all it says where a quota is used up. */
const SQLITE = [13, 778]

/** Whether something failed because the disk is full, or the person's share of it. */
export function isNoRoom(error: unknown): boolean {
  const { code, errno, errcode } = Object(error)
  return code === 'ENOSPC' || errno === -constants.errno.EDQUOT || SQLITE.includes(errcode)
}
