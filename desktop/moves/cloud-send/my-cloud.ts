import { type CloudTarget, type OwnerSession, readAnswer } from '../../cloud/sessions/owner-session.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Fetch, send } from '../../ground/requests.ts'
import type { SendTarget, SessionFor } from './cloud-send.ts'

const READ_MS = 10_000

/** The person's own Cloud, as what this computer sends goes there. Which one that is follows the sign-in. */
export function createMyCloudTarget({
  home,
  asleep,
  cookieFetch,
  reconnect,
  sessionAt,
}: {
  /** Nothing while there is none. */
  readonly home: () => CloudTarget | undefined
  readonly asleep: () => boolean
  /** With the window's cookies. */
  readonly cookieFetch: Fetch
  /** Signs the window in there again. Answers whether it did. */
  readonly reconnect: (origin: string) => Promise<boolean>
  readonly sessionAt: (target: CloudTarget, purpose: SessionFor | 'send') => Promise<OwnerSession>
}): SendTarget {
  return {
    origin: () => home()?.origin ?? null,
    asleep,
    async read(route) {
      const { origin } = home() ?? noCloud()
      const ask = async () =>
        readAnswer(
          await send(origin + route, {
            fetch: cookieFetch,
            credentials: 'include',
            headers: { origin, ...BACKGROUND_HEADERS },
            silenceMs: READ_MS,
            wholeMs: READ_MS,
          }),
        )
      const answer = await ask()
      return answer.status === 401 && (await reconnect(origin)) ? ask() : answer
    },
    open: async (purpose) => sessionAt(home() ?? noCloud(), purpose ?? 'send'),
  }
}

function noCloud(): never {
  throw new Error('This computer has no My Cloud yet.')
}
