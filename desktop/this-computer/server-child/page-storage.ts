import * as v from 'valibot'
import type { Profile } from '../../../platform/profiles.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** The longest that the first page waits for it. */
const MOVE_MS = 10_000

const stored = v.object({ origin: v.string() })

/**
 * What this computer's pages keep, such as a letter that isn't sent yet, lies at their server's port. It comes along to
 * another one: where several people have accounts, the first port is that of whoever opens the app first that day.
 */
export function createPageStorage({
  file,
  profile,
  isPlace,
  clock = realClock,
  log,
}: {
  file: JsonFile
  /** The pages' own session. */
  profile: () => Pick<Profile, 'copyStorage' | 'clear'>
  /** Whether a saved server is reached there, by a tunnel. What its pages keep never becomes this computer's. */
  isPlace: (origin: string) => boolean
  clock?: Clock
  log: Log
}) {
  function lastOrigin(): string | undefined {
    try {
      return v.parse(stored, file.read()).origin
    } catch {
      return undefined // None yet.
    }
  }

  async function move(origin: string) {
    const before = lastOrigin()
    if (before === origin) return
    const isOwn = before !== undefined && !isPlace(before)
    if (isOwn) await profile().copyStorage(before, origin)
    file.write({ origin })
    if (isOwn) await profile().clear({ origin: before, kinds: ['local-storage'] })
  }

  return {
    /** Before the first page shows: its server answers there in this launch. */
    async moveTo(origin: string) {
      const moved = move(origin).catch((error) => log(`what pages keep stays at the port before: ${reasonOf(error)}`))
      await Promise.race([moved, wait(clock, MOVE_MS)])
    },
  }
}
