import { constants } from 'node:fs'
import { lstat, open } from 'node:fs/promises'
import { NO_LINK } from './local-path.ts'

const TAIL_BYTES = 256 * 1024

/** The last whole lines of a log; nothing when it can't be read, or is not plainly a file of its own. */
export async function readSafeLogTail(path: string, maxBytes = TAIL_BYTES): Promise<string> {
  try {
    const seen = await lstat(path, { bigint: true })
    if (!seen.isFile() || seen.nlink !== 1n) return ''
    await using file = await open(path, constants.O_RDONLY | NO_LINK)
    const opened = await file.stat({ bigint: true })
    if (opened.nlink !== 1n || opened.dev !== seen.dev || opened.ino !== seen.ino) return ''

    const start = Math.max(0, Number(opened.size) - maxBytes)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes), 0, maxBytes, start)
    const read = buffer.subarray(0, bytesRead)
    if (start === 0) return read.toString()
    const lineEnd = read.indexOf('\n')
    return lineEnd < 0 ? '' : read.subarray(lineEnd + 1).toString()
  } catch {
    return ''
  }
}
