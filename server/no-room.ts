import { isNoRoom as isNoRoomHere } from '../desktop/ground/full-disk.ts'

/** SQLite's words for a full disk, and for a write that failed: that is all it says where a quota is used up. */
const SQLITE = [13, 778]

/** Whether something failed because the disk is full, or the person's share of it. */
export const isNoRoom = (error: unknown): boolean => isNoRoomHere(error) || SQLITE.includes(Object(error).errcode)

export const noRoom = () => Object.assign(new Error('the disk is full'), { code: 'ENOSPC' })
