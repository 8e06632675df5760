import { type Clock, wait } from '../../../ground/clock.ts'

const MIB = 1024 ** 2
const GIB = 1024 ** 3
/** Stays free beyond what arrives. */
const MARGIN = 256 * MIB
/** The hosted service grows a disk in these steps. */
const STEP_GB = 10
const LOOK_EVERY_MS = 2_000
const GROWS_WITHIN_MS = 300_000

/** What the person's plan says of their Cloud's disk. */
interface PlanDisk {
  readonly volumeBytes: number
  readonly maxBytes: number
  readonly largest?: true
}

/** A Cloud's own word on its disk. */
interface FreeSpace {
  readonly freeBytes: number
  readonly volumeBytes?: number | undefined
}

export interface CloudRoom {
  disk(): PlanDisk | undefined
  /** Asks the hosted service for a disk of this size. */
  grow(sizeGb: number): Promise<{ readonly supported: boolean; readonly refused?: boolean }>
}

type Fit =
  | { readonly fit: 'now' }
  | { readonly fit: 'never' }
  | { readonly fit: 'grow'; readonly sizeGb: number; readonly neededBytes: number }

/** Whether so many bytes fit: now, once the disk has grown, or never on this plan. */
export function fitOn({ freeBytes, volumeBytes }: FreeSpace, bytes: number, disk?: PlanDisk): Fit {
  const neededBytes = bytes + MARGIN
  const lacking = neededBytes - freeBytes
  if (lacking <= 0) return { fit: 'now' }
  const volume = volumeBytes || disk?.volumeBytes
  if (!disk || !volume || volume + lacking > disk.maxBytes) return { fit: 'never' }
  const steps = Math.ceil((volume + lacking) / GIB / STEP_GB)
  return { fit: 'grow', neededBytes, sizeGb: Math.min(steps * STEP_GB, Math.floor(disk.maxBytes / GIB)) }
}

/** Makes room for so many bytes. Answers why there is none, in words for the person. */
export async function makeRoom(
  bytes: number,
  { space, room, free, clock }: { space: FreeSpace; room?: CloudRoom; free(): Promise<unknown>; clock: Clock },
): Promise<string | undefined> {
  const fit = fitOn(space, bytes, room?.disk())
  if (fit.fit === 'now') return undefined
  if (fit.fit === 'never' || !room)
    return "My Cloud does not have enough space for this computer's files. Delete some there, or choose a bigger plan."
  const later = "My Cloud could not make room for this computer's files just now. It tries again next time."
  const answer = await room.grow(fit.sizeGb).catch(() => undefined)
  if (!answer?.supported) return later
  if (answer.refused) return "My Cloud does not have enough space for this computer's files."

  const until = clock.now() + GROWS_WITHIN_MS
  while (clock.now() <= until) {
    const bytesFree = await free().catch(() => undefined)
    if (typeof bytesFree === 'number' && bytesFree >= fit.neededBytes) return undefined
    await wait(clock, LOOK_EVERY_MS)
  }
  return later
}
