import { fsyncSync, ftruncateSync, writeSync } from 'node:fs'
import { Refusal } from '../refusal.ts'

/**
 * Puts new bytes into a file from an offset on, where it then ends. Half of them would be worse than none: nothing stops
 * this once it has begun, and where the disk takes no more, the file gets back what it held.
 */
export function replaceContent(
  fd: number,
  bytes: Uint8Array,
  { offset = 0, old }: { offset?: number; old: Uint8Array },
) {
  try {
    put(fd, bytes, offset)
  } catch (error) {
    try {
      ftruncateSync(fd, old.length) // Makes room first.
      put(fd, old, 0)
    } catch {
      throw new Refusal('The file could not be written whole, and may be damaged: inspect it before retrying')
    }
    throw error
  }
}

function put(fd: number, bytes: Uint8Array, offset: number) {
  for (let done = 0; done < bytes.length; ) {
    const written = writeSync(fd, bytes, done, bytes.length - done, offset + done)
    if (written === 0) throw new Refusal('File write did not make progress; inspect before retrying')
    done += written
  }
  ftruncateSync(fd, offset + bytes.length)
  fsyncSync(fd)
}
