import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'

/** Where the bots of a stopped place go: a Cloud, by its address, or a server of the person's own, by its name. */
export interface Destination {
  readonly cloud?: string | undefined
  readonly place?: string | undefined
}

/**
 * A place stands still while its bots move away, and for as long as they live elsewhere. The file says so to the next
 * server on this folder, and to the desktop while no server runs there.
 */
export function createStop(dataDir: string) {
  const path = join(dataDir, 'moved.json')
  const file = jsonFile(path)
  let to = read()

  return {
    on: () => to !== undefined,
    to: () => to,
    begin(destination: Destination) {
      file.write(destination)
      to = destination
    },
    end() {
      rmSync(path, { force: true })
      to = undefined
    },
  }

  function read(): Destination | undefined {
    try {
      return file.read() as Destination
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      throw error
    }
  }
}
