import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  ftruncateSync,
  lstatSync,
  mkdirSync,
  openSync,
  writeSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { NO_LINK } from '../../pages/files/local-path.ts'

export const CRASH_LOG = 'desktop-crashes.log'
const MOST_BYTES = 512 * 1024

const REASONS = ['abnormal-exit', 'clean-exit', 'crashed', 'integrity-failure', 'killed', 'launch-failed', 'oom']
const PROCESSES = ['GPU', 'Pepper Plugin', 'Pepper Plugin Broker', 'Sandbox helper', 'Unknown', 'Utility', 'Zygote']
const ERRORS = [
  ...['AggregateError', 'Error', 'EvalError', 'RangeError', 'ReferenceError', 'SyntaxError', 'TypeError', 'URIError'],
]

export type Crash =
  | { readonly kind: 'page'; readonly isMainWindow: boolean; readonly reason: string; readonly exitCode: number }
  | { readonly kind: 'helper'; readonly type: string; readonly reason: string; readonly exitCode: number }
  | { readonly kind: 'main'; readonly error: unknown; readonly origin: string }

/** What the log says of a crash: words of its own and numbers, never an address, a path or an error's text. */
export function crashLine(crash: Crash): string | undefined {
  if (crash.kind === 'main') {
    const origin = crash.origin === 'unhandledRejection' ? crash.origin : 'uncaughtException'
    return `event=main-process-failure origin=${origin} error=${nameOf(crash.error)}`
  }
  if (crash.reason === 'clean-exit') return undefined
  const known = (word: string, words: readonly string[]) =>
    words.includes(word) ? word.replaceAll(' ', '-') : 'unknown'
  const exitCode = Number.isSafeInteger(crash.exitCode) ? crash.exitCode : 'unknown'
  const how = `reason=${known(crash.reason, REASONS)} exitCode=${exitCode}`
  return crash.kind === 'page'
    ? `event=render-process-gone surface=${crash.isMainWindow ? 'main-window' : 'auxiliary'} ${how}`
    : `event=child-process-gone type=${known(crash.type, PROCESSES)} ${how}`
}

function nameOf(error: unknown): string {
  try {
    const { name } = error as Error
    return ERRORS.includes(name) ? name : 'Error'
  } catch {
    return 'Error'
  }
}

/**
 * Adds a line before it returns, since the process may end right after. It never fails, and never follows a link that
 * somebody left in the log's place. A full log starts over.
 */
export function appendCrash(file: string, line: string, { now = new Date(), mostBytes = MOST_BYTES } = {}) {
  let opened: number | undefined
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    const seen = lstatSync(file, { bigint: true, throwIfNoEntry: false })
    // Nor is anything opened that could hold up the end, such as a pipe.
    if (seen && !seen.isFile()) return
    const { O_WRONLY, O_CREAT, O_EXCL } = constants
    opened = openSync(file, O_WRONLY | NO_LINK | (seen ? 0 : O_CREAT | O_EXCL), 0o600)
    const found = fstatSync(opened, { bigint: true })
    const isSame = !seen || (found.dev === seen.dev && found.ino === seen.ino)
    if (!found.isFile() || found.nlink !== 1n || !isSame) return
    const isFull = found.size >= mostBytes
    if (isFull) ftruncateSync(opened)
    fchmodSync(opened, 0o600)
    writeSync(opened, `[${now.toISOString()}] ${line}\n`, isFull ? 0 : Number(found.size))
  } catch {
    // Nothing may make a crash worse.
  } finally {
    if (opened !== undefined) closeSync(opened)
  }
}
