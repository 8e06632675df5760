import { createHash } from 'node:crypto'
import {
  chmodSync,
  constants,
  copyFileSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { dayClock } from '../../../ground/clock.ts'
import { isAlive } from '../../../ground/is-alive.ts'

const PREFIX = 'marlzelk-cua-linux-x64-'
/** With the process that made it, which earlier versions left out. */
const NAME = new RegExp(`^${PREFIX}(?:(\\d+)-)?[A-Za-z0-9]{6}$`)
/** Nobody knows whose a stage without a process is. */
const GRACE_MS = 600_000
const [PRIVATE, PROGRAM, MODE] = [0o700, 0o755, 0o7777]

/** What the app ships of the driver, with the digest that each file must have. */
export const SHIPPED_DRIVER: Files = {
  'cua-driver': '77f4d817609165572792c6ace392111551af9499afb634b82bb7f04293a4b7c7',
}
type Files = Readonly<Record<string, string>>

export interface Stage {
  readonly directory: string
  readonly driverPath: string
}

const modeOf = (path: string) => lstatSync(path).mode & MODE
const digestOf = (path: string) => createHash('sha256').update(readFileSync(path)).digest('hex')
const isWhole = (path: string, digest: string | undefined) =>
  lstatSync(path).isFile() && modeOf(path) === PROGRAM && digestOf(path) === digest

/**
 * Copies the driver out of an AppImage, where others may seem to be able to write it, into a folder of the person's alone. A
 * copy that isn't what the app shipped is never run.
 */
export function stageDriver({
  resources,
  temporary = tmpdir(),
  files = SHIPPED_DRIVER,
  pid = process.pid,
}: {
  resources: string
  temporary?: string
  files?: Files
  pid?: number
}): Stage {
  if (!isAbsolute(resources) || !isAbsolute(temporary) || !(Number.isInteger(pid) && pid > 0))
    throw new Error('AppImage CUA staging paths must be absolute')
  const directory = mkdtempSync(join(temporary, `${PREFIX}${pid}-`))
  try {
    chmodSync(directory, PRIVATE)
    for (const [name, digest] of Object.entries(files)) {
      const [from, to] = [join(resources, 'cua-linux-x64', name), join(directory, name)]
      if (!lstatSync(from).isFile()) throw new Error(`AppImage CUA source must be a regular file: ${name}`)
      copyFileSync(from, to, constants.COPYFILE_EXCL)
      chmodSync(to, PROGRAM)
      if (!isWhole(to, digest)) throw new Error(`AppImage CUA staged file failed integrity validation: ${name}`)
    }
  } catch (error) {
    rmSync(directory, { recursive: true, force: true })
    throw error
  }
  return { directory, driverPath: join(directory, 'cua-driver') }
}

/** Removes what earlier launches left. Whatever is in doubt stays. Answers the folders that are gone. */
export function removeLeftStages({
  temporary = tmpdir(),
  files = SHIPPED_DRIVER,
  now = dayClock.now(),
  processes = '/proc',
}: {
  temporary?: string
  files?: Files
  now?: number
  processes?: string
} = {}): string[] {
  const isLeft = (directory: string, pid: string | undefined) => {
    const found = lstatSync(directory)
    if (!found.isDirectory() || found.uid !== process.getuid?.() || (found.mode & MODE) !== PRIVATE) return false
    if (pid ? isAlive(Number(pid)) : now - found.mtimeMs < GRACE_MS) return false
    if (isUsed(directory, processes)) return false
    return readdirSync(directory).every(
      (name) => Object.hasOwn(files, name) && isWhole(join(directory, name), files[name]),
    )
  }
  return namesIn(temporary).flatMap((name) => {
    const [fits, pid] = NAME.exec(name) ?? []
    const directory = join(temporary, name)
    try {
      if (!fits || !isLeft(directory, pid)) return []
      rmSync(directory, { recursive: true })
      return [directory]
    } catch {
      return []
    }
  })
}

/** Whether a program runs from a folder, or works in it. */
function isUsed(directory: string, processes: string): boolean {
  const isWithin = (link: string) => {
    try {
      const target = readlinkSync(link).replace(/ \(deleted\)$/, '')
      return target === directory || target.startsWith(`${directory}/`)
    } catch {
      return false // Another user's, or it has just ended.
    }
  }
  return readdirSync(processes).some(
    (pid) => /^\d+$/.test(pid) && ['exe', 'cwd'].some((link) => isWithin(join(processes, pid, link))),
  )
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Removes this launch's own. */
export function removeStage({ directory }: Stage, temporary = tmpdir()) {
  const isOurs = isAbsolute(directory) && dirname(resolve(directory)) === resolve(temporary)
  if (!isOurs || !basename(directory).startsWith(PREFIX))
    throw new Error('refusing to clean an unexpected AppImage CUA stage')
  const found = lstatSync(directory, { throwIfNoEntry: false })
  if (!found) return
  if (!found.isDirectory()) throw new Error('refusing to clean a replaced AppImage CUA stage')
  rmSync(directory, { recursive: true })
}
