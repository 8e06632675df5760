import { closeSync, openSync } from 'node:fs'
import { isNoRoom } from '../../ground/full-disk.ts'
import type { Log } from '../../ground/log.ts'

/** For now, the computer has no more open files, processes or memory to give. */
const SHORT = ['EMFILE', 'ENFILE', 'EAGAIN', 'ENOMEM']

/**
 * From now on a shortage costs what it stopped, and not the whole app: any timer and any event can meet one, and it passes.
 * Another error that nobody expected ends the app as ever, since nobody knows then what state it is in.
 */
export function outliveShortages(log: Log) {
  process.on('uncaughtException', (error) => {
    if (isShort(error)) return log('the app goes on: that was a shortage')
    console.error(error)
    process.exit(1)
  })
}

function isShort(error: unknown): boolean {
  const { code, cause } = Object(error)
  if (SHORT.includes(code) || isNoRoom(error) || (cause && isShort(cause))) return true
  // A program that couldn't be started has no output, and whoever wants to read that fails with other words.
  try {
    closeSync(openSync('/dev/null', 'r'))
    return false
  } catch {
    return true
  }
}
