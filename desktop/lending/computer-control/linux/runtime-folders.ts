import { chmodSync, lstatSync, mkdirSync, readdirSync, rmdirSync, rmSync, type Stats, unlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { isAlive } from '../../../ground/is-alive.ts'
import { Trouble } from './reasons.ts'

const PRIVATE = 0o700
const OTHERS = 0o077
/** By the process that made it, and by its start. */
const OWN_NAME = /^([1-9]\d*)-[0-9a-f]{8}-[0-9a-f]{3}$/
const SOCKET = 'driver.sock'
const PID_FILE = 'driver.pid'
/** The system cuts longer ones. */
const MAX_SOCKET_PATH = 100

export interface DaemonFiles {
  readonly folder: string
  readonly socketPath: string
  readonly pidFile: string
}

const uid = () => process.getuid?.() ?? 0
const isPrivate = (found: Stats) => found.isDirectory() && found.uid === uid() && !(found.mode & OTHERS)

/** Whoever could open the socket in it could drive the screen. */
function makePrivateFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: PRIVATE })
  const found = lstatSync(path)
  if (!found.isDirectory()) throw new Trouble('privateFolder', { path })
  if (found.uid !== uid() && found.uid !== 0) throw new Trouble('privateOwner', { path })
  chmodSync(path, PRIVATE)
  return path
}

/** Where daemons have their sockets: in the session's own folder, else in the temporary one. */
export function daemonRoot(env: NodeJS.ProcessEnv, temporary = tmpdir()): string {
  const { XDG_RUNTIME_DIR: session } = env
  try {
    if (session && isAbsolute(session) && isPrivate(lstatSync(session))) return cleaned(join(session, 'marlzelk-cua'))
  } catch {
    // That one can't be used.
  }
  return cleaned(join(temporary, `marlzelk-cua-${uid()}`))
}

function cleaned(root: string): string {
  removeLeftFolders(makePrivateFolder(root))
  return root
}

/** The folder of one start. Undefined where its path is too long for a socket. */
export function makeDaemonFiles(root: string, generation: string): DaemonFiles | undefined {
  const folder = join(root, `${process.pid}-${generation.slice(0, 12)}`)
  const files = { folder, socketPath: join(folder, SOCKET), pidFile: join(folder, PID_FILE) }
  if (Buffer.byteLength(files.socketPath) > MAX_SOCKET_PATH) return undefined
  makePrivateFolder(folder)
  return files
}

export function removeDaemonFiles({ folder, socketPath, pidFile }: DaemonFiles) {
  try {
    for (const file of [socketPath, pidFile]) rmSync(file, { force: true })
    rmdirSync(folder)
  } catch {
    // The next launch looks again.
  }
}

/** Removes what killed apps left behind, and nothing that could be anybody else's. Answers how many it were. */
export function removeLeftFolders(root: string): number {
  let removed = 0
  for (const name of readdirSync(root)) {
    const pid = Number(OWN_NAME.exec(name)?.[1])
    const folder = join(root, name)
    try {
      if (!pid || isAlive(pid) || !isPrivate(lstatSync(folder))) continue
      const files = readdirSync(folder)
      if (!files.every((file) => isLeft(join(folder, file), file))) continue
      for (const file of files) unlinkSync(join(folder, file))
      rmdirSync(folder)
      removed += 1
    } catch {
      // It stays.
    }
  }
  return removed
}

function isLeft(path: string, name: string): boolean {
  const found = lstatSync(path)
  return found.uid === uid() && ((name === PID_FILE && found.isFile()) || (name === SOCKET && found.isSocket()))
}
