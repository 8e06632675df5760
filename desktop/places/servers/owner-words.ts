import { realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import { isAble } from '../places-together/who-answers.ts'
import { askServer, type OwnServerNeeds } from './own-server.ts'

const KNOWN_MS = 600_000
const RETRY_MS = 60_000

interface Word {
  /** The window is signed in there as its one owner, and it takes all of a person's bots. */
  readonly own: boolean
  readonly at: number
  readonly unanswered?: true
}

/** What each saved server last said about whose it is. Kept for as long as the app runs, and never waited for. */
export function createOwnerWords({
  environments,
  changed,
  log,
  ...needs
}: OwnServerNeeds & {
  readonly environments: () => readonly EnvironmentEntry[]
  /** A server is the person's now, or no longer. */
  readonly changed: () => unknown
  readonly log: Log
}) {
  const { clock = realClock } = needs
  const words = new Map<string, Word>()
  const asking = new Set<string>()
  const isStale = ({ at, unanswered }: Word) => clock.now() - at >= (unanswered ? RETRY_MS : KNOWN_MS)

  async function ask({ id, name, origin }: RemoteEntry) {
    const last = words.get(id)
    try {
      const word = await askServer(origin, needs)
      const own = word !== 'other-server' && word.whose === 'own' && isAble(word, 'move')
      words.set(id, { own, at: clock.now() })
      if (own !== last?.own) changed()
    } catch (error) {
      log(`own home: ${name} did not say who owns it (${reasonOf(error)})`)
      words.set(id, { own: false, at: clock.now(), unanswered: true })
      if (last?.own) changed()
    }
  }

  return {
    /** Asks each server whose word is missing or old, one question at a time. */
    refresh() {
      for (const entry of environments().filter(isRemote).filter(isHandSaved)) {
        const { id } = entry
        const word = words.get(id)
        if (asking.has(id) || (word && !isStale(word))) continue
        asking.add(id)
        void ask(entry).finally(() => asking.delete(id))
      }
    },
    /** Whether the server said lately that it is the person's alone. */
    owns(place: RemoteEntry) {
      const word = words.get(place.id)
      return isHandSaved(place) && word?.own === true && !isStale(word)
    },
  }
}
