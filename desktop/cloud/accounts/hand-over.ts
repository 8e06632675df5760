import type { Profile } from '../../../platform/profiles.ts'
import type { CookieRequests } from '../../ground/cookie-requests.ts'
import { CLOUD_HOME_NAME, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { SavedPlaces } from '../../places/environments/saved-places.ts'
import type { Change, HandOver } from './account-change.ts'
import { accountPlaces, clearSessions, withoutPlaces, withPlacesBack } from './account-places.ts'
import { accountOf } from './account-row.ts'
import type { WhoseWindow } from './accounts.ts'
import { type KeptCircle, NOTHING_KEPT, type PlaceStash } from './place-stash.ts'

interface Needs extends Pick<HandOver, 'ask' | 'stopWork' | 'goodbyes' | 'placeWindow' | 'tell'> {
  readonly places: Pick<SavedPlaces, 'current' | 'persistEnvironments'>
  readonly stash: PlaceStash
  /** My Cloud's address, by the sign-in in use. */
  readonly mine: () => string | undefined
  /** The circles of the account in use, as they are kept while it waits. */
  readonly circles: () => readonly KeptCircle[]
  readonly cookieRequests: Pick<CookieRequests, 'whileNone'>
  /** The window's own. */
  readonly session: () => Pick<Profile, 'clear' | 'clearCache' | 'cookies'>
  /** Takes the window to this computer: always from one of these places, and from any other unless it was overtaken. */
  readonly leaveWindow: (left: readonly RemoteEntry[], overtaken: Change['overtaken']) => Promise<unknown>
  /** Takes back all that this computer lent to a place. */
  readonly endLending: (place: RemoteEntry) => unknown
  readonly log: (line: string) => void
}

/** What a change of account does to the saved places, the window and its sessions. */
export function createHandOver(needs: Needs) {
  const { places, stash, mine, circles, cookieRequests, session, leaveWindow, log } = needs
  let noted = NOTHING_KEPT
  /** Where the window may be signed in for an account, as far as that is in no file yet: the disk may be full. */
  const unnoted = new Map<string, readonly RemoteEntry[]>()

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
      () => cookieRequests.whileNone(() => clearSessions(session(), left)),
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

  /** The window is as it should be. What isn't noted is emptied once more at the next start. */
  function tryNote(write: () => void) {
    try {
      write()
    } catch (error) {
      log(`accounts: places not noted (${reasonOf(error)})`)
    }
  }

  /** Whose things the window may hold, but for one account. */
  const inWindow = (but?: string) => [...stash.all()].filter(([id, kept]) => kept.inWindow && id !== but)

  async function empty(
    accounts: ReturnType<typeof inWindow>,
    also: readonly RemoteEntry[],
    overtaken: Change['overtaken'],
  ) {
    const left = accounts.reduce((all, [, { inWindow = [] }]) => withPlaces(all, inWindow), also)
    await leave(left, overtaken)
    for (const [account, { places, rows }] of accounts)
      tryNote(() => (places.length > 0 ? stash.put(account, { places, rows }) : stash.drop(account)))
  }

  /** An account is in use: its places are on the list, and the window can be signed in at each of them. */
  function isHere(account: string, cloud: string | undefined) {
    const kept = stash.of(account)
    save(withPlacesBack(places.current(), kept.places))
    const seen = withPlaces(unnoted.get(account) ?? [], signedInAt(cloud))
    unnoted.set(account, seen)
    const inWindow = withPlaces(kept.inWindow ?? [], seen)
    const next = { ...NOTHING_KEPT, inWindow }
    tryNote(() => {
      if (JSON.stringify(next) !== JSON.stringify(kept)) stash.put(account, next)
      unnoted.delete(account)
    })
  }

  /** The places of the account in use. The window is signed in at its Cloud also where that couldn't be saved. */
  function signedInAt(origin: string | undefined): readonly RemoteEntry[] {
    const listed = accountPlaces(places.current(), origin)
    if (!origin || listed.some((place) => place.origin === origin)) return listed
    return [...listed, { id: 'my-cloud', kind: 'remote', name: CLOUD_HOME_NAME, origin }]
  }

  return {
    ask: needs.ask,
    stopWork: needs.stopWork,
    goodbyes: needs.goodbyes,
    placeWindow: needs.placeWindow,
    tell: needs.tell,
    note({ from, fate }) {
      const inWindow = signedInAt(mine())
      noted = { places: accountPlaces(places.current(), mine()), rows: circles(), inWindow }
      if (!from) return
      try {
        stash.put(from, { ...noted, inWindow: withPlaces(stash.of(from).inWindow ?? [], inWindow) })
      } catch (error) {
        // Whoever signs out needs nothing kept.
        if (fate !== 'leaves') throw error
        log(`accounts: places not noted (${reasonOf(error)})`)
      }
    },
    takeAway: ({ overtaken }) => empty(inWindow(), noted.inWindow ?? [], overtaken),
    // Until the next sign-in is read, My Cloud is still that of the account before.
    bringBack: (next) => isHere(accountOf(next), undefined),
    async forget(account) {
      const { inWindow, places: left } = stash.of(account)
      for (const place of left) await needs.endLending(place)
      if (inWindow) stash.put(account, { ...NOTHING_KEPT, inWindow })
      else stash.drop(account)
    },
    isHere: (account) => isHere(account, mine()),
    async onlyFor(inUse) {
      const others = inWindow(inUse)
      const listed = inUse ? [] : accountPlaces(places.current(), mine())
      if (others.length === 0 && listed.length === 0) return false
      await empty(others, listed, () => true)
      return true
    },
    keepOnly(accounts) {
      for (const [account, { inWindow }] of stash.all())
        if (!inWindow && !accounts.includes(account)) stash.drop(account)
    },
  } satisfies HandOver & WhoseWindow
}

/** Each address once, as it was saved last. */
const withPlaces = (places: readonly RemoteEntry[], more: readonly RemoteEntry[]) => [
  ...places.filter(({ origin }) => more.every((place) => place.origin !== origin)),
  ...more,
]
