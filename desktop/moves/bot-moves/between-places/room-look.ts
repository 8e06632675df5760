import * as v from 'valibot'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner } from '../../../ground/forms.ts'

/** What a place keeps free beyond all that comes. */
export const MARGIN_BYTES = 256 * 1024 ** 2
/** How much comes between two looks. */
const LOOK_BYTES = MARGIN_BYTES / 4
/** Conversations come in requests that are filled to this. */
export const CHATS_BYTES = 4 * 1024 ** 2
/** As a place answers whose disk is full. */
export const NO_ROOM = { status: 507, ok: false, own: true, body: null } as const

const space = cleaner(v.object({ space: v.object({ freeBytes: v.number() }) }))

/**
 * Says before each write whether the disk still has room for it. How much a bot brings was only the other place's word,
 * and nothing works on a full disk.
 */
export function createRoomLook(bot: string, call: OwnerSession['call']) {
  let since = LOOK_BYTES
  let isFull = false
  return async (bytes: number): Promise<boolean> => {
    since += bytes
    if (since >= LOOK_BYTES) {
      since = 0
      const { ok, body } = await call('GET', `/api/cloud-send/files?bot=${bot}`)
      isFull = ok && (space(body)?.space.freeBytes ?? MARGIN_BYTES) < MARGIN_BYTES / 2
    }
    return !isFull
  }
}
