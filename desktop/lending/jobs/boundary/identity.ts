import type { BigIntStats } from 'node:fs'
import { lstatSync } from 'node:fs'

/**
 * By which the disk itself tells things apart. Names don't: some disks ignore case, and links, mounts and short names lead
 * to one thing by several. The numbers are too long for ordinary ones.
 */
export const identityOf = ({ dev, ino }: Pick<BigIntStats, 'dev' | 'ino'>) => `${dev}:${ino}`

/** Nothing is there. Any other failure of a look says nothing, and whoever asked must refuse. */
export const isAbsent = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(Object(error).code)

export function ifThere<Found>(look: () => Found): Found | undefined {
  try {
    return look()
  } catch (error) {
    if (isAbsent(error)) return undefined
    throw error
  }
}

/** Of the entry itself, also where it is a link. */
export const identityAt = (path: string) => ifThere(() => identityOf(lstatSync(path, { bigint: true })))

/** A name as disks compare it that ignore case. */
export const plainName = (name: string) => name.normalize('NFC').toLowerCase()
