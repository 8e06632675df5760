import * as v from 'valibot'
import type { Profile } from '../../../platform/profiles.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

/** The longest that the first page waits for it. */
const MOVE_MS = 10_000
/** The engine has written it down by then. */
const WRITTEN_MS = 3_000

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
  profile: () => Pick<Profile, 'readStorage' | 'changeStorage' | 'clear'>
  /** Whether a saved server is reached there, by a tunnel. What its pages keep never becomes this computer's. */
  isPlace: (origin: string) => boolean
  clock?: Clock
  log: Log
}) {
  const failed = (error: unknown) => log(`what pages keep stays at the port before: ${reasonOf(error)}`)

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
    if (before === undefined || isPlace(before)) return file.write({ origin })
    await profile().changeStorage(origin, await profile().readStorage(before))
    // Where the power fails until then, the next start takes it from the old port again.
    clock.after(WRITTEN_MS, () => void leave(before, origin).catch(failed))
  }

  async function leave(before: string, origin: string) {
    file.write({ origin })
    await profile().clear({ origin: before, kinds: ['local-storage'] })
  }

  return {
    /** Before the first page shows: its server answers there in this launch. */
    async moveTo(origin: string) {
      await Promise.race([move(origin).catch(failed), wait(clock, MOVE_MS)])
    },
  }
}
