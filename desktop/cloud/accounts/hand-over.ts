import type { Profile } from '../../../platform/profiles.ts'
import type { CookieRequests } from '../../ground/cookie-requests.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { SavedPlaces } from '../../places/environments/saved-places.ts'
import type { Change, HandOver } from './account-change.ts'
import { accountPlaces, clearSessions, withoutPlaces, withPlacesBack } from './account-places.ts'
import { accountOf } from './account-row.ts'
import type { KeptCircle, KeptPlaces, PlaceStash } from './place-stash.ts'

interface Needs extends Pick<HandOver, 'stopWork' | 'placeWindow' | 'tell'> {
  readonly places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  readonly stash: PlaceStash
  /** My Cloud's address, by the sign-in in use. */
  readonly mine: () => string | undefined
  /** The circles of the account in use, as they are kept while it waits. */
  readonly circles: () => readonly KeptCircle[]
  readonly cookieRequests: Pick<CookieRequests, 'whileNone'>
  /** The window's own. */
  readonly session: () => Pick<Profile, 'clear' | 'cookies'>
  /** Takes the window to this computer: always from one of these places, and from any other unless it was overtaken. */
  readonly leaveWindow: (left: readonly RemoteEntry[], overtaken: Change['overtaken']) => Promise<unknown>
  readonly log: (line: string) => void
}

/** What a change of account does to the saved places, the window and its sessions. */
export function createHandOver(needs: Needs) {
  const { places, stash, mine, circles, cookieRequests, session, leaveWindow, log } = needs
  let noted: KeptPlaces = { places: [], rows: [] }

  function save(next: ReturnType<SavedPlaces['current']>) {
    if (next !== places.current()) places.persistEnvironments(next)
  }

  /** All of it is tried, since each part that stays shows the next account something. Fails with the first failure. */
  async function leave(left: readonly RemoteEntry[], overtaken: Change['overtaken']) {
    const wasOnScreen = left.some(({ id }) => id === places.current().activeId)
    const parts = [
      () => save(withoutPlaces(places.current(), left)),
      // A page that still shows could sign in again.
      () => leaveWindow(left, () => !wasOnScreen && overtaken()),
      // Each answer that comes later would set its cookie anew.
      () => cookieRequests.whileNone(() => clearSessions(session(), left, log)),
    ]
    const failures: unknown[] = []
    for (const part of parts) {
      try {
        await part()
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length > 0) throw failures[0]
  }

  function bringBack(account: string) {
    save(withPlacesBack(places.current(), stash.of(account).places))
    stash.drop(account)
  }

  return {
    stopWork: needs.stopWork,
    placeWindow: needs.placeWindow,
    tell: needs.tell,
    note({ from, fate }) {
      noted = { places: accountPlaces(places.current(), mine()), rows: circles() }
      if (!from) return
      try {
        stash.put(from, { ...noted, leaving: fate })
      } catch (error) {
        // Whoever signs out needs nothing kept.
        if (fate !== 'leaves') throw error
        log(`accounts: places not noted (${reasonOf(error)})`)
      }
    },
    async takeAway({ from, fate, overtaken }) {
      await leave(noted.places, overtaken)
      if (from && fate === 'waits') stash.put(from, noted)
    },
    bringBack: (next) => bringBack(accountOf(next)),
    forget: stash.drop,
    /** Ends what a crash cut short, so that the next account meets nothing of the one before. */
    async tidyUp({ inUse, waiting }: { readonly inUse: string | undefined; readonly waiting: readonly string[] }) {
      let hasLeft = false
      for (const [account, { leaving, ...kept }] of stash.all()) {
        if (account === inUse) {
          // It never left: its places are where they were.
          if (leaving === 'waits' || leaving === 'leaves') stash.drop(account)
          else bringBack(account)
        } else if (leaving) {
          await leave(kept.places, () => true)
          hasLeft = true
          if (waiting.includes(account)) stash.put(account, kept)
          else stash.drop(account)
        }
      }
      return hasLeft
    },
  } satisfies HandOver & Record<string, unknown>
}
