import * as v from 'valibot'
import { realClock } from '../../ground/clock.ts'
import { cleaner, fittingEntries } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { isOffline } from '../../ground/network-failure.ts'
import type { Fetch } from '../../ground/requests.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import { isAble, whoAnswers } from '../places-together/who-answers.ts'
import { askServer, type OwnServerNeeds } from './own-server.ts'

const KNOWN_MS = 600_000
const RETRY_MS = 60_000

interface Word {
  /** The window is signed in there as its one owner, and it takes all of a person's bots. */
  readonly own: boolean
  /** Who answered there last. */
  readonly environmentId?: string | undefined
  readonly at: number
  readonly unanswered?: true
  /** It was silent when this computer last had a network. */
  readonly silent?: boolean | undefined
}

const metServers = cleaner(v.object({ v: v.literal(1), servers: fittingEntries(v.string()) }))

/** What each saved server last said about whose it is. Kept for as long as the app runs, and never waited for. */
export function createOwnerWords({
  environments,
  met: file,
  expected = () => undefined,
  changed,
  log,
  ...needs
}: OwnServerNeeds & {
  readonly environments: () => readonly EnvironmentEntry[]
  /** Who answered first at each saved server: one that is to pass for another can wait until the app starts again. */
  readonly met: JsonFile
  /** Who has to answer there; any other server gets no sign-in. */
  readonly expected?: (place: RemoteEntry) => string | undefined
  /** A server is the person's now, or no longer. */
  readonly changed: () => unknown
  readonly log: Log
}) {
  const { clock = realClock } = needs
  const words = new Map<string, Word>()
  let firsts: { readonly [id in string]?: string } | undefined
  const asking = new Map<string, Promise<void>>()
  const servers = () => environments().filter(isRemote).filter(isHandSaved)
  /** Fails while the file can't be read: nobody knows then who is who. */
  function met() {
    firsts ??= metServers(file.read())?.servers ?? {}
    return firsts
  }
  function meet(id: string, environmentId: string) {
    if (met()[id] !== undefined) return
    firsts = { ...met(), [id]: environmentId }
    try {
      file.write({ v: 1, servers: firsts })
    } catch (error) {
      log(`own home: could not keep who answered (${reasonOf(error)})`)
    }
  }
  /** Whoever asks a server hears its id, and could say that it is that one: what was another before stays another. */
  const isStill = (id: string, said: string | undefined, environmentId: string) =>
    said === environmentId && (met()[id] ?? said) === environmentId
  const isStale = ({ at, unanswered }: Word) => clock.now() - at >= (unanswered ? RETRY_MS : KNOWN_MS)

  /** One question to a server at a time. */
  function ask(place: RemoteEntry): Promise<void> {
    const asked = asking.get(place.id) ?? hear(place).finally(() => asking.delete(place.id))
    asking.set(place.id, asked)
    return asked
  }

  async function hear(place: RemoteEntry) {
    const { id, name, origin } = place
    const last = words.get(id)
    let offline = false
    const fetch: Fetch = (url, init) =>
      needs.fetch(url, init).catch((error) => {
        offline = isOffline(error)
        throw error
      })
    try {
      const word = await askServer(origin, { ...needs, fetch }, expected(place))
      const server = word === 'other-server' ? undefined : word
      const own = server?.whose === 'own' && isAble(server, 'move')
      if (server) meet(id, server.environmentId)
      // They may sign in there at any moment, and look for what that offers them.
      const at = server?.whose === 'signed-out' ? Number.NEGATIVE_INFINITY : clock.now()
      words.set(id, { own, environmentId: server?.environmentId, at })
      if (own !== last?.own) changed()
    } catch (error) {
      // It is asked every minute, and can stay away for weeks.
      if (!last?.unanswered) log(`own home: ${name} did not say who owns it (${reasonOf(error)})`)
      const silent = offline ? last?.silent : true
      words.set(id, { own: false, environmentId: last?.environmentId, at: clock.now(), unanswered: true, silent })
      if (last?.own) changed()
    }
  }

  return {
    /** Asks each server whose word is missing or old. Settles once those have answered. */
    async refresh(): Promise<void> {
      const isAsked = ({ id }: RemoteEntry) => {
        const word = words.get(id)
        return !word || isStale(word)
      }
      await Promise.all(servers().filter(isAsked).map(ask))
    },
    /** A page of this address stands in the window: the person may have signed in there just now. */
    arrived(origin: string | undefined) {
      for (const place of servers()) if (place.origin === origin && !words.get(place.id)?.own) void ask(place)
    },
    /** Whether the server said lately that it is the person's alone. */
    owns(place: RemoteEntry) {
      const word = words.get(place.id)
      return isHandSaved(place) && word?.own === true && !isStale(word)
    },
    /** Who answered there last. */
    identity: ({ id }: RemoteEntry) => words.get(id)?.environmentId,
    /** The saved place where a server answers now, or did when it last said anything. */
    async whereIs(environmentId: string): Promise<RemoteEntry | undefined> {
      const asked = servers().map(async ({ id, origin }) => {
        const server = (await whoAnswers(origin, needs)) ?? words.get(id)
        return isStill(id, server?.environmentId, environmentId) ? id : undefined
      })
      const there = await Promise.all(asked)
      return servers().find(({ id }) => there.includes(id))
    },
    /** Whether a server may still run, also once its place is gone: all but one that was silent last, and still is. */
    async mayGoOn({
      id,
      origin,
      environmentId,
    }: Pick<RemoteEntry, 'id' | 'origin'> & { readonly environmentId: string }) {
      if (!words.get(id)?.silent) return true
      if ([...words].some(([at, word]) => isStill(at, word.environmentId, environmentId) && !word.silent)) return true
      return (await whoAnswers(origin, needs))?.environmentId === environmentId
    },
  }
}
