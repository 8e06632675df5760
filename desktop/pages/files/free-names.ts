import { lstatSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { join, parse } from 'node:path'

/** The extension stays at the end. */
function numbered(name: string, number: number): string {
  const { name: stem, ext } = parse(name)
  return `${stem} (${number})${ext}`
}

/** As much of a name as the folder's disk takes, also with a number added: in an encrypted folder, 143 bytes. */
export function fittingName(folder: string, name: string): string {
  try {
    lstatSync(join(folder, numbered(name, 999)), { throwIfNoEntry: false })
    return name
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENAMETOOLONG') return name
    const { name: stem, ext } = parse(name)
    const [whole, ending] = ext.length > 10 ? [name, ''] : [stem, ext]
    return Buffer.from(whole).subarray(0, 100).toString().replaceAll('\ufffd', '') + ending
  }
}

/** The name to propose for a copy in this folder. With too many copies there, the plain one: the dialog asks anyway. */
export async function defaultSaveName(folder: string, name: string): Promise<string> {
  for (let number = 1; number <= 999; number += 1) {
    const candidate = number === 1 ? name : numbered(name, number)
    const isFree = await lstat(join(folder, candidate)).then(
      () => false,
      () => true,
    )
    if (isFree) return candidate
  }
  return name
}

/** Where a download can go without replacing anything. Of its name only the last part counts. */
export function collisionFreeDownloadPath(folder: string, name: string): string {
  const plain = name.split(/[\\/]/).at(-1) || 'download'
  for (let number = 0; ; number += 1) {
    const path = join(folder, number === 0 ? plain : numbered(plain, number))
    if (!isThere(path)) return path
  }
}

/** A link counts even when it leads nowhere: writing to it would write there. */
function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false // No such path can be: saving there will say so.
  }
}
