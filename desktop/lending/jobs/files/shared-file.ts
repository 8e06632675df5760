import { closeSync, constants, fstatSync, openSync, readSync, unlinkSync } from 'node:fs'
import { identityOf } from '../boundary/identity.ts'
import type { Way } from '../boundary/walk.ts'
import { Refusal } from '../refusal.ts'

export const READ_LIMIT = 2 * 1024 * 1024

const { O_RDONLY, O_RDWR, O_CREAT, O_EXCL, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants
const ACCESS = { read: O_RDONLY, change: O_RDWR, create: O_RDWR | O_CREAT | O_EXCL }

export interface SharedFile extends Disposable {
  readonly fd: number
  /** All that it holds now, if it is still in its place. */
  read(): Buffer
  /** Removes the very file that was opened. */
  remove(): void
}

/**
 * Opens what a job names. `look` goes the whole way there, with all that forbids it, and goes it again for whatever is done
 * with the open file: what was put in its place meanwhile is refused.
 */
export function openSharedFile(look: () => Way, access: keyof typeof ACCESS): SharedFile {
  // A pipe or a device would otherwise keep whoever opens it waiting.
  const fd = withWay(look, ({ target }) => openSync(target, ACCESS[access] | O_NOFOLLOW | O_NONBLOCK, 0o600))
  try {
    const opened = fstatSync(fd, { bigint: true })
    if (!opened.isFile() || opened.nlink !== 1n || opened.size > READ_LIMIT) {
      throw new Refusal('Only regular, single-link files up to 2 MiB can be shared')
    }
    const atItsPlace = <Done>(doing: string, run: (way: Way) => Done) =>
      withWay(look, (way) => {
        if (way.missing.length > 0 || way.levels.at(-1)?.id !== identityOf(opened)) {
          throw new Refusal(`The file changed while ${doing} it; retry after inspecting the folder`)
        }
        return run(way)
      })
    return {
      fd,
      read: () => atItsPlace('opening', () => readWhole(fd)),
      remove: () => atItsPlace('deleting', ({ target }) => unlinkSync(target)),
      [Symbol.dispose]: () => closeSync(fd),
    }
  } catch (error) {
    closeSync(fd)
    throw error
  }
}

/** The disk is free to change once `run` is through. */
export function withWay<Found>(look: () => Way, run: (way: Way) => Found): Found {
  using way = look()
  return run(way)
}

function readWhole(fd: number): Buffer {
  const buffer = Buffer.allocUnsafe(READ_LIMIT + 1)
  let length = 0
  for (;;) {
    const read = readSync(fd, buffer, length, buffer.length - length, length)
    length += read
    if (length > READ_LIMIT) throw new Refusal('File grew beyond the 2 MiB limit')
    if (read === 0) return buffer.subarray(0, length)
  }
}
