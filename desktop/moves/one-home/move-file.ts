import { type JsonFile, jsonFile, keepOldFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'

/**
 * A small file in which a move says where it stands. One that is missing says nothing, and so does one that is no JSON:
 * that one is kept aside before another takes its place. One that only can't be read now is neither, and reading fails.
 */
export function moveFile({
  path,
  log,
  now = Date.now,
  file = jsonFile(path),
}: {
  readonly path: string
  readonly log: Log
  readonly now?: () => number
  readonly file?: JsonFile
}): JsonFile {
  let strange = false
  return {
    read() {
      strange = false
      try {
        return file.read()
      } catch (error) {
        strange = error instanceof SyntaxError
        if (strange || (error as NodeJS.ErrnoException).code === 'ENOENT') return null
        throw error
      }
    },
    write(value) {
      if (strange) log(`one home: a file of a move could not be understood; it is kept as ${keepOldFile(path, now())}`)
      strange = false
      file.write(value ?? null)
    },
  }
}
