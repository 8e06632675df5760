import type { Desk } from '../../../platform/desk.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { Stale } from './place-switch.ts'

const LOOK_MS = 3_000
/** Whoever tries again knows that it takes its time: its disk may have slept. */
const AGAIN_MS = 20_000

/**
 * Looks whether a server saved by hand answers, before the window goes there. While it doesn't, the person may look
 * again, take it off the list, or stay where they are.
 */
export const createServerCheck =
  ({
    fetch,
    desk,
    forget,
    clock = realClock,
    t,
  }: {
    fetch: Fetch
    desk: Pick<Desk, 'ask'>
    /** Without asking the person once more. */
    forget: (id: string) => Promise<unknown>
    clock?: Clock
    t: NativeText
  }) =>
  async ({ id, name, origin }: RemoteEntry, stale: Stale): Promise<boolean> => {
    for (let wholeMs = LOOK_MS; ; wholeMs = AGAIN_MS) {
      const answer = await ask(origin + DESCRIPTOR, { fetch, redirect: 'manual', wholeMs, clock })
      // A proxy answers with 502 or 503 for a server that has stopped.
      if (answer.outcome !== 'nothing' && answer.status < 500) return true
      if (stale()) return false
      const pressed = await desk.ask({
        kind: 'warning',
        message: t('native.dialog.unreachable.title', { name }),
        detail: t('native.connect.unreachable', { host: new URL(origin).host }),
        buttons: [t('cloudHome.tryAgain'), t('rail.remove'), t('native.common.cancel')],
        preferred: 0,
        cancel: 2,
      })
      if (pressed === 1) await forget(id)
      if (pressed !== 0) return false
    }
  }
