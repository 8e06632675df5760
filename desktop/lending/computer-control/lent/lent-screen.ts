import type { LentScreen } from '../../loop/one-job.ts'
import type { TakeScreen } from './screen-lease.ts'
import { createScreenPresence } from './screen-presence.ts'
import { SCREEN_LOCKED } from './screen-refusals.ts'

/** Has the screen to itself for a call of a bot that lives elsewhere, unless that would get in the person's way. */
export function createLentScreen({
  isLocked,
  idleSeconds,
  lease,
}: {
  isLocked(): boolean
  /** Since somebody last touched this computer; undefined where the system can't tell. */
  idleSeconds(): number | undefined
  lease: TakeScreen
}): LentScreen {
  const presence = createScreenPresence({ idleSeconds })
  return {
    async take({ id, operation: { tool_name: name = '', arguments: asked } }, signal) {
      if (isLocked()) throw new Error(SCREEN_LOCKED)
      const why = presence.refusal(name, asked)
      if (why) throw new Error(why)
      const { renew, release } = await lease(id, signal)
      return {
        renew,
        release() {
          presence.acted(name, asked)
          return release()
        },
      }
    },
  }
}
