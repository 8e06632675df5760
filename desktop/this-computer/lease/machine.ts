import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  statfsSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, hostname, uptime } from 'node:os'

/** All that the lease asks of the computer and of the process it runs in. Whatever can't be done throws. */
export interface Machine {
  readonly platform: NodeJS.Platform
  readonly pid: number
  /** The process that started this one. */
  readonly parentPid: number
  readonly env: Readonly<Record<string, string | undefined>>
  readonly files: MachineFiles
  /** Runs a program to its end and answers what it printed. */
  readonly run: (program: string, args: readonly string[], timeoutMs?: number) => string
  /** Asks whether a process is there, without telling it anything. */
  readonly signal: (pid: number) => void
  readonly end: (pid: number) => void
  readonly hostName: () => string
  readonly home: () => string
  readonly now: () => number
  readonly uptimeSeconds: () => number
  /** What is read once, or learned from the parent. `null`: this machine can't tell. */
  readonly known: Partial<Record<'boot' | 'namespace' | 'machine', string | null>>
}

export interface MachineFiles {
  readonly read: (path: string) => string
  readonly exists: (path: string) => boolean
  /** Whether the name is taken, be it by a link that leads nowhere. */
  readonly isTaken: (path: string) => boolean
  readonly list: (folder: string) => string[]
  readonly linkTarget: (path: string) => string
  readonly realPath: (path: string) => string
  /** Which file system the folder lies on, by the system's own number. */
  readonly diskKind: (folder: string) => number
  /** Writes a new file of its owner alone, and has it on the disk before it returns. */
  readonly create: (path: string, text: string) => void
  /** Gives a file a second name; fails when that name is taken. */
  readonly link: (path: string, name: string) => void
  readonly remove: (path: string) => void
  readonly rename: (from: string, to: string) => void
  readonly makeFolder: (path: string) => void
}

export const thisMachine: Machine = {
  platform: process.platform,
  pid: process.pid,
  parentPid: process.ppid,
  env: process.env,
  files: {
    read(path) {
      // Others may write to the folder: a pipe that they leave there would hold up every start, and a device never ends.
      const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
      try {
        if (!fstatSync(file).isFile()) throw new Error(`${path} is no file`)
        return readFileSync(file, 'utf8')
      } finally {
        closeSync(file)
      }
    },
    exists: existsSync,
    isTaken: (path) => lstatSync(path, { throwIfNoEntry: false }) !== undefined,
    list: (folder) => readdirSync(folder),
    linkTarget: (path) => readlinkSync(path),
    realPath: (path) => realpathSync(path),
    diskKind: (folder) => statfsSync(folder).type,
    create: (path, text) => writeFileSync(path, text, { flag: 'wx', mode: 0o600, flush: true }),
    link: linkSync,
    remove: unlinkSync,
    rename: renameSync,
    makeFolder: (path) => void mkdirSync(path, { recursive: true, mode: 0o700 }),
  },
  // Loaded by those who need it: Linux asks no programs, and a start waits for this file.
  run: (program, args, timeoutMs = 5_000) =>
    process.getBuiltinModule('node:child_process').execFileSync(program, args, {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: timeoutMs,
      killSignal: 'SIGKILL',
      windowsHide: true,
    }),
  signal: (pid) => void process.kill(pid, 0),
  end: (pid) => void process.kill(pid, 'SIGKILL'),
  // A machine without a name still has to write records that others accept.
  hostName: () => hostname() || 'localhost',
  home: homedir,
  now: Date.now,
  uptimeSeconds: uptime,
  known: {},
}

/** The answer, or nothing when the machine can't give one. */
export function ifPossible<T>(ask: () => T): T | undefined {
  try {
    return ask()
  } catch {
    return undefined
  }
}

export const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code

export const windowsRoot = ({ env }: Machine) => env.SystemRoot || 'C:\\Windows'
