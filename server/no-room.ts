import { isNoRoom as isNoRoomHere } from '../desktop/ground/full-disk.ts'

/** SQLite's words for a full disk, and for writes that failed: that is all it says where a quota is used up. */
const [FULL, NOT_WRITTEN] = [13, [778, 1034]]

/** Whether something failed because the disk is full, or the person's share of it. */
export const isNoRoom = (error: unknown): boolean =>
  isNoRoomHere(error) || [FULL, ...NOT_WRITTEN].includes(Object(error).errcode)

/** In the second case, the disk can also be damaged, and read-only since: nobody should delete their files in vain. */
export const whyNoRoom = (error: unknown): string =>
  NOT_WRITTEN.includes(Object(error).errcode) ? 'the disk is full, or can’t be written any more' : 'the disk is full'

export const noRoom = () => Object.assign(new Error('the disk is full'), { code: 'ENOSPC' })
