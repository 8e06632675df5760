import type { Desk } from '../../../platform/desk.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { failureKind } from '../../ground/network-failure.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { CONNECT_PROBLEM_KEYS } from '../servers/connect-problems.ts'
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
    online,
    desk,
    forget,
    isTaken,
    isStranger,
    tunnelReady,
    connectAnew,
    clock = realClock,
    t,
  }: {
    fetch: Fetch
    online: () => boolean
    desk: Pick<Desk, 'ask'>
    /** Without asking the person once more. */
    forget: (id: string) => Promise<unknown>
    /** Where nobody seems to answer: whether another program of this computer has the server's port, and isn't asked. */
    isTaken: (origin: string) => Promise<boolean>
    /** Where somebody answers: whether it may be somebody else. */
    isStranger: (origin: string, wholeMs: number) => Promise<boolean>
    /** Whether the way to a server behind SSH is open, or opens in time. */
    tunnelReady: (id: string, ms: number) => Promise<boolean>
    /** Signs in to whoever answers there now. Fails with a sentence for the person. */
    connectAnew: (origin: string, name: string) => Promise<unknown>
    clock?: Clock
    t: NativeText
  }) =>
  async ({ id, name, origin, ssh }: RemoteEntry, stale: Stale): Promise<boolean> => {
    const why = {
      taken: () => `${origin}\n${t('native.home.serverChanged', { name })}`,
      'cut off': () => t('native.sshLaunch.reason.slow', { name }),
      certificate: () => t(CONNECT_PROBLEM_KEYS.certificate, { host: new URL(origin).host }),
      offline: () => t('native.connect.offline'),
      unreachable: () => t(CONNECT_PROBLEM_KEYS.unreachable, { host: new URL(origin).host }),
    }
    const look = async (wholeMs: number) => {
      // At the same time: a slow server's page would open later by one more answer.
      const strange = isStranger(origin, AGAIN_MS)
      const answer = await ask(origin + DESCRIPTOR, { fetch, redirect: 'manual', wholeMs, clock })
      // A proxy answers with 502 or 503 for a server that has stopped.
      const answers = answer.outcome !== 'nothing' && answer.status < 500
      if (await (answers ? strange : isTaken(origin))) return 'taken'
      if (answers) return 'there'
      if (answer.outcome !== 'nothing') return 'unreachable'
      const kind = failureKind(answer.error)
      if ((kind === 'dns' || kind === 'noRoute') && !online()) return 'offline'
      return kind === 'certificate' ? 'certificate' : 'unreachable'
    }
    // Whoever opens a place behind SSH has waited for the way to it. While that is closed, anybody may answer there.
    for (let [wholeMs, wayMs] = [LOOK_MS, 0]; ; [wholeMs, wayMs] = [AGAIN_MS, AGAIN_MS]) {
      const found = ssh && !(await tunnelReady(id, wayMs)) ? 'cut off' : await look(wholeMs)
      if (found === 'there') return true
      if (stale()) return false
      const taken = found === 'taken'
      const pressed = await desk.ask({
        kind: 'warning',
        message: t('native.dialog.unreachable.title', { name }),
        detail: why[found](),
        buttons: [
          t(taken ? 'native.dialog.connect.button' : 'cloudHome.tryAgain'),
          t('rail.remove'),
          t('native.common.cancel'),
        ],
        // Only a click opens what may be somebody else's page.
        preferred: taken ? 2 : 0,
        cancel: 2,
      })
      if (pressed === 1) await forget(id)
      if (pressed === 0 && taken) await connectAnew(origin, name)
      if (pressed !== 0 || taken) return false
    }
  }
