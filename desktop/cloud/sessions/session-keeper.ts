import { type Clock, realClock } from '../../ground/clock.ts'
import type { Fetch } from '../../ground/requests.ts'
import { createKeptSession, type KeptSession } from './kept-session.ts'
import { type CloudTarget, type OwnerSession, openOwnerSession, type SessionKind } from './owner-session.ts'
import { sparingCodes } from './spare-codes.ts'

/** What somebody works at a Cloud for. The person finds each by its label in that Cloud's list of sessions. */
const PURPOSES = {
  send: { label: 'Send to My Cloud' },
  /** Nobody waits for it. */
  mirror: { label: 'Keep My Cloud in step' },
  move: { label: 'Move to My Cloud', background: false },
  home: { label: 'Move to this computer', background: false },
  team: { label: 'Move to a team', background: false },
} satisfies Readonly<Record<string, SessionKind>>
export type Purpose = keyof typeof PURPOSES

interface Kept extends KeptSession {
  readonly account: string | undefined
  readonly origin: string
  readonly purpose: Purpose
}

/**
 * The app's sessions at the person's Clouds, one for each Cloud and purpose. Each costs a sign-in code when it begins, and
 * those are few.
 */
export function createSessionKeeper({
  account = () => undefined,
  isAsleep = () => false,
  fetch,
  clock = realClock,
}: {
  /** Who is signed in here. */
  readonly account?: () => string | undefined
  readonly isAsleep?: (origin: string) => boolean
  /** Without the window's cookies. */
  readonly fetch: Fetch
  readonly clock?: Clock
}) {
  const all: Kept[] = []

  function keptAt(origin: string, purpose: Purpose): Kept {
    const whose = account()
    const known = all.find((one) => one.account === whose && one.origin === origin && one.purpose === purpose)
    return known ?? keep({ account: whose, origin, purpose })
  }

  function keep(about: Pick<Kept, 'account' | 'origin' | 'purpose'>): Kept {
    async function open(target: CloudTarget) {
      // The code would be theirs.
      if (account() !== about.account) throw new Error('Another Zelk Cloud account signed in.')
      return openOwnerSession(target, { ...PURPOSES[about.purpose], fetch, clock })
    }
    const session = createKeptSession({
      open: sparingCodes(open, { fetch, clock }),
      isAsleep: () => isAsleep(about.origin),
      clock,
    })
    const made = { ...about, ...session }
    all.push(made)
    return made
  }

  return {
    /** Signed in at this Cloud. Closing it keeps it for whoever comes next. */
    at: (target: CloudTarget, purpose: Purpose): Promise<OwnerSession> => keptAt(target.origin, purpose).at(target),
    /** The one that is open there, for the last words of an account that leaves. It is kept no longer. */
    giveAway: async (origin: string, purpose: Purpose): Promise<OwnerSession | undefined> =>
      all.find((one) => one.origin === origin && one.purpose === purpose && one.held())?.giveAway(),
    /** Signs out everywhere: the account leaves, or the app ends. */
    async end() {
      await Promise.all(all.map((one) => one.end()))
    },
  }
}
export type SessionKeeper = ReturnType<typeof createSessionKeeper>
