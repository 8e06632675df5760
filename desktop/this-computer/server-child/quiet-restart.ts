import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'

const LOOK_AGAIN_MS = 2_000

/** Has the server start anew, once nothing works there that its end would cut short. */
export function createQuietRestart({
  child,
  busy,
  replace,
  isQuitting,
  clock = realClock,
}: {
  /** The server that lives. */
  child: () => Child | undefined
  /** What it works on, or null. Fails while it doesn't answer. */
  busy: () => Promise<unknown>
  /** False when it didn't end. */
  replace: (child: Child) => Promise<boolean>
  isQuitting: () => boolean
  clock?: Clock
}) {
  return async () => {
    const old = child()
    const stays = () => old !== undefined && child() === old && !isQuitting()
    while (stays()) {
      const quiet = await busy().then(
        (work) => work === null,
        () => false,
      )
      if (quiet && stays() && old && (await replace(old))) return
      await wait(clock, LOOK_AGAIN_MS)
    }
  }
}
