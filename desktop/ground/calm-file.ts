import { type Clock, realClock } from './clock.ts'
import type { JsonFile } from './json-file.ts'

const MOMENT_MS = 1_000
/** How soon a write is tried again that failed, as on a full disk. */
const AGAIN_MS = 10_000
/** So often within a moment it is written at once. No person chooses faster. */
const MOST = 10

/**
 * For a file that any page can have written: each time, the whole app stands still until it lies on the disk. What a page
 * changes without end is written once a moment, as it is by then. What can't be written is once it can.
 */
export function calmFile({ read, write }: JsonFile, clock: Clock = realClock): JsonFile {
  let recent = { since: Number.NEGATIVE_INFINITY, writes: 0 }
  let latest: unknown
  let cancelAgain = () => {}

  return {
    read,
    write(value) {
      latest = value
      if (clock.now() - recent.since >= MOMENT_MS) recent = { since: clock.now(), writes: 0 }
      recent.writes += 1
      if (recent.writes < MOST) writeLatest()
      else if (recent.writes === MOST) clock.after(MOMENT_MS, writeLatest)
    },
  }

  function writeLatest() {
    cancelAgain()
    try {
      write(latest)
    } catch {
      // The file still holds what was last written whole.
      cancelAgain = clock.after(AGAIN_MS, writeLatest)
    }
  }
}
