import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFile, keepNames } from '../../desktop/ground/json-file.ts'
import type { Clock } from '../clock.ts'

/** A try to move that fails is over sooner. */
const TRY_MS = 15 * 60_000

/** Where the bots of a stopped place go: a Cloud, by its address, or a server of the person's own, by its name. */
interface Destination {
  readonly cloud?: string | undefined
  readonly place?: string | undefined
}

interface Stopped extends Destination {
  readonly since?: number
}

/**
 * A place stands still while its bots move away, and for as long as they live elsewhere. The file says so to the next
 * server on this folder, and to the desktop while no server runs there.
 */
export function createStop(dataDir: string, { now }: Pick<Clock, 'now'>) {
  const path = join(dataDir, 'moved.json')
  const file = jsonFile(path)
  let to = read()

  return {
    on: () => to !== undefined,
    to: (): Destination => ({ cloud: to?.cloud, place: to?.place }),
    /** Too long for a try that failed: the bots worked elsewhere, and what fell due here is done. */
    wasMove: () => now() - (to?.since ?? now()) > TRY_MS,
    begin(destination: Destination) {
      const next = { ...destination, since: to?.since ?? now() }
      file.write(next)
      to = next
    },
    end() {
      rmSync(path, { force: true })
      keepNames(dataDir)
      to = undefined
    },
  }

  function read(): Stopped | undefined {
    try {
      return file.read() as Stopped
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      throw error
    }
  }
}
export type Stop = ReturnType<typeof createStop>
