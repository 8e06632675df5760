import { isUtf8 } from 'node:buffer'
import { hash } from 'node:crypto'
import { existsSync, lstatSync } from 'node:fs'
import { extname, join, sep } from 'node:path'
import * as v from 'valibot'
import { jsonFile } from '../../desktop/ground/json-file.ts'

/** All disks take names of so many bytes. In other alphabets that is a short title. */
const SHORT = 140
/** Which name is whose, in the data folder. */
export const LONG_NAMES = join('workspaces', '.long-names.json')
const names = v.fallback(v.record(v.string(), v.string()), {})

/**
 * Files come with names that this disk doesn't take: those in an encrypted home folder end at 143 bytes, elsewhere at 255.
 * Such a file or folder stands here under a shorter name, and has its own for every other place. Which is whose lies beside
 * the bots' folders, and goes wherever they go.
 */
export function createLongNames(dataDir: string) {
  const file = jsonFile(join(dataDir, LONG_NAMES))
  const added = new Map<string, string>()

  /** The list may have come with a backup that somebody changed: only names that are shortened as here count. */
  function read(): ReadonlyMap<string, string> {
    try {
      const isLong = (name: string) => Buffer.byteLength(name) > SHORT && !/[/\0]/.test(name)
      const known = Object.entries(v.parse(names, file.read()))
      return new Map(known.filter(([short, whole]) => isLong(whole) && short === shortNameOf(whole)))
    } catch {
      return new Map() // There are none.
    }
  }

  return {
    /** Where a path can stand on this disk; `isNew` while a whole folder comes, each file under the name that it had. */
    fitting(path: Buffer, { isNew = false } = {}): Buffer {
      const parts = path.toString('latin1').split(sep)
      const own = parts.slice(0, 2).join(sep) // A bot's folder can be on another disk.
      const fits = (part: string) => [dataDir, join(dataDir, own)].every(takes(part))
      let fitting = ''
      for (const part of parts) {
        const isWhole = part.length <= SHORT || (fits(part) && (isNew || !isShortIn(fitting, part)))
        fitting = join(fitting, isWhole ? part : shortened(part))
      }
      return Buffer.from(fitting, 'latin1')
    },
    /** Remembers whose names were shortened. */
    keep() {
      if (added.size) file.write(Object.fromEntries([...read(), ...added]))
      added.clear()
    },
    /** By which name other places know what stands here. */
    whole() {
      const known = read()
      return (path: string) => (known.size ? path.split(sep).map((part) => known.get(part) ?? part) : [path]).join(sep)
    },
  }

  /** As after the person's folders were copied from an encrypted disk: under both names, it would be two files. */
  function isShortIn(folder: string, part: string): boolean {
    const whole = textOf(Buffer.from(part, 'latin1'))
    const stands = (name: string) => existsSync(join(dataDir, Buffer.from(folder, 'latin1').toString(), name))
    return stands(shortNameOf(whole)) && !stands(whole)
  }

  function shortened(part: string): string {
    const whole = textOf(Buffer.from(part, 'latin1'))
    const short = shortNameOf(whole)
    added.set(short, whole)
    return Buffer.from(short).toString('latin1')
  }
}

/** Always the same for the same name, as a folder's files come one by one. */
function shortNameOf(whole: string): string {
  const ending = extname(whole)
  const start = Buffer.from(whole).subarray(0, 100).toString().replaceAll('\ufffd', '')
  return `${start}~${hash('sha256', whole).slice(0, 8)}${Buffer.byteLength(ending) > 20 ? '' : ending}`
}

const takes = (part: string) => (folder: string) => {
  try {
    lstatSync(Buffer.concat([Buffer.from(folder + sep), Buffer.from(part, 'latin1')]), { throwIfNoEntry: false })
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENAMETOOLONG'
  }
}

/** Names that aren't UTF-8 come from archives of old computers, mostly from western ones. */
export function textOf(path: Buffer): string {
  const names = path.toString('latin1').split(sep)
  return names
    .map((name) => (isUtf8(Buffer.from(name, 'latin1')) ? Buffer.from(name, 'latin1').toString() : name))
    .join(sep)
}
