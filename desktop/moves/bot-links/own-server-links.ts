import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { allDone, reasonOf } from '../../ground/steps.ts'
import { type OwnServer, type OwnServers, type ServerKey, serverKey } from '../../places/places-together/listed-bots.ts'
import { type Tunnels, wayTo } from '../../places/places-together/way-to-server.ts'
import { whoAnswers } from '../../places/places-together/who-answers.ts'
import type { LinkConsent } from './link-consent.ts'
import { createOfferedLinks, type OfferedLinks } from './offered-links.ts'
import { createServerPairing, REFUSALS, REFUSED_MS, UNREACHED_MS } from './server-pairing.ts'
import type { LinkState, ServerLink, ThisServer } from './this-server.ts'

/** A server whose link with this computer works. */
export interface LinkedServer {
  readonly key: ServerKey
  readonly environmentId: string
  readonly origin: string
  readonly name: string
  /** Whether requests get there now. */
  up(): boolean
}

/** What decides whether a link stays. */
interface Standing {
  readonly off: boolean
  readonly offered: OfferedLinks
  readonly link: ServerLink
  readonly place: OwnServer | undefined
  readonly isUnlisted: boolean
  /** The saved server behind the listed place. */
  readonly entry: RemoteEntry | undefined
  readonly lentAs: string | undefined
  /** My Cloud's key, while that is linked. */
  readonly cloud: ServerKey | undefined
}
interface End {
  readonly why: string
  readonly when: (standing: Standing) => boolean
  /** Whoever answers there now hears nothing. */
  readonly untold?: true
  readonly retryMs?: number
}
/** Why a link ends. The first that holds counts. */
const ENDS: readonly End[] = [
  { why: 'the switch is off', when: ({ off }) => off },
  { why: 'the flag is off', when: ({ offered }) => offered.together === false },
  { why: 'the list of places is off', when: ({ offered }) => offered.list === false },
  {
    why: 'another server answers at its address',
    when: ({ link }) => link.changed,
    untold: true,
    retryMs: REFUSED_MS,
  },
  // Bots call those of other places by the key of the place: what they send to My Cloud's could go there.
  { why: 'it says that it is My Cloud', when: ({ link, cloud }) => serverOf(link) === cloud },
  { why: 'it is no longer listed as yours', when: ({ isUnlisted }) => isUnlisted },
  { why: 'it is turned off', when: ({ place }) => place?.off === true },
  {
    why: 'its address or identity changed',
    when: ({ place, entry, link }) =>
      place !== undefined && !(entry && leadsTo(entry, link) && place.environmentId === link.environmentId),
  },
  {
    why: 'computer lending knows it as another server',
    when: ({ lentAs, link }) => lentAs !== undefined && lentAs !== link.environmentId,
    untold: true,
  },
]

const leadsTo = ({ origin, ssh }: RemoteEntry, link: ServerLink) =>
  origin === link.origin && (ssh !== undefined) === (link.via === 'tunnel')
const serverOf = ({ key }: ServerLink): ServerKey => `s${key}`

/**
 * Keeps this computer's bots linked with those of each server of the person's own, for as long as the one list proves it
 * theirs. This computer's server holds the links and uses them, with or without the app's window.
 */
export function createOwnServerLinks({
  local,
  own,
  switchedOff,
  environments,
  tunnel,
  lentAs,
  consent,
  fetch,
  cookieFetch,
  look,
  clock,
  log,
}: {
  /** Asks this computer's server, as its owner, by a route. */
  local: Fetch
  own: Pick<OwnServers, 'places' | 'place' | 'isRead' | 'isDropped'>
  /** The person's one switch for all links. */
  switchedOff: () => boolean
  environments: () => readonly EnvironmentEntry[]
  tunnel: Tunnels
  /** Whom this computer was lent to at a saved server, if it was. */
  lentAs: (entryId: string) => string | undefined
  /** The person's own word on a server. */
  consent: LinkConsent
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  /** Has all links looked at soon. */
  look: () => void
  clock: Clock
  log: Log
}) {
  const offers = createOfferedLinks({ local, clock })
  const pairing = createServerPairing({ fetch, cookieFetch, clock, log })
  let here: ThisServer | undefined
  let known: readonly ServerLink[] = []
  let working: readonly LinkedServer[] = []
  let ended: readonly string[] = []
  /** A server could be linked, and the person has yet to say whether it may. */
  let isWaiting = false
  /** All that the list has held since the app started. */
  const listed = new Set<ServerKey>()
  const retryAt = new Map<ServerKey, number>()
  /** Why a server isn't linked, until it is. */
  const refusals = new Map<ServerKey, string>()
  /** Links whose tunnel this computer's server was told to be down since the last look. */
  const down = new Set<string>()

  const servers = () => environments().filter(isRemote)
  const isUp = (entry: RemoteEntry | undefined) => entry !== undefined && wayTo(entry, tunnel) === 'up'
  const entryAt = (link: ServerLink) => servers().find((entry) => leadsTo(entry, link))
  const isDue = (key: ServerKey) => clock.now() >= (retryAt.get(key) ?? 0)
  const entryOf = (place: OwnServer | undefined) => {
    const id = place && own.place(place.key)?.id
    return servers().find((entry) => entry.id === id)
  }

  async function reconcile(state: LinkState, server: ThisServer) {
    here = server
    known = state.on ? state.links : []
    working = []
    ended = []
    isWaiting = false
    down.clear()
    const off = switchedOff()
    const cloud = state.peer && serverKey(state.peer.id)
    const hasServers = own.places()?.some(({ kind, off }) => kind === 'own-server' && !off)
    if (known.length === 0 && (off || !hasServers)) return

    const offered = off ? {} : await readOffer()
    if (!off && offered.together === undefined) return
    const places = own.places()
    for (const { key } of places ?? []) listed.add(key)

    await allDone(
      known.map((link) => {
        const key = serverOf(link)
        const place = places?.find((one) => one.key === key)
        const entry = entryOf(place)
        const isForgotten = entryAt(link) === undefined && own.isDropped(link.environmentId)
        const isUnlisted = places !== null && !place && ((listed.has(key) && own.isRead()) || isForgotten)
        const standing = { off, offered, link, place, isUnlisted, entry, lentAs: entry && lentAs(entry.id), cloud }
        const end = ENDS.find(({ when }) => when(standing))
        return end ? endLink(link, end) : place && keepUp(link, place, entry)
      }),
    )
    if (off || !offered.together || offered.list === false) return
    const isLinked = new Set(known.map(serverOf))
    const unlinked = (places ?? []).filter(
      ({ key, kind, home, state }) =>
        kind === 'own-server' && !home && state === 'ready' && !isLinked.has(key) && key !== cloud,
    )
    await allDone(unlinked.filter(mayLink).map(pair))
  }

  /** Nobody else has the person's SSH sign-in: a server that is reached by it is theirs. */
  function mayLink(place: OwnServer): boolean {
    const server = own.place(place.key)
    if (!server) return false
    if (entryOf(place)?.ssh) return true
    const said = consent.of(server)
    if (said === undefined) isWaiting = true
    return said === true
  }

  /** Offered anew, every server is asked at once. */
  async function readOffer(): Promise<OfferedLinks> {
    const before = offers.now()
    const offered = await offers.read()
    if (offered.together && before.together === false) retryAt.clear()
    return offered
  }

  async function endLink(link: ServerLink, { why, untold, retryMs }: End) {
    log(`bot link: the link to a server of your own ended (${why})`)
    down.delete(link.key)
    if (retryMs !== undefined) retryAt.set(serverOf(link), clock.now() + retryMs)
    const server = here
    await server?.change({ on: false, peer: serverOf(link) })
    known = known.filter(({ key }) => key !== link.key)
    ended = [...ended, link.environmentId]
    const entry = entryAt(link)
    if (untold || link.changed || !entry || !server) return
    await pairing.end({ ...link, reachable: () => isUp(entry) }, server).catch(() => {})
  }

  async function keepUp(link: ServerLink, place: OwnServer, entry: RemoteEntry | undefined) {
    const { key, environmentId, name, state } = place
    if (link.via === 'tunnel') {
      if (!isUp(entry)) return link.held ? undefined : hold(link)
      if (link.held) return letGoOn(link, entry)
    }
    if (state !== 'ready') return
    if (link.needsPairing) return pair(place)
    // A server of its own address can still be told of an end once its saved entry is gone.
    const up = () => link.via !== 'tunnel' || isUp(entryAt(link))
    working = [...working, { key, environmentId, origin: link.origin, name, up }]
  }

  /** Through a tunnel that is down, the link's sign-in would reach whoever listens in its place. */
  async function hold(link: ServerLink) {
    if (down.has(link.key)) return
    down.add(link.key)
    try {
      await here?.change({ tunnel: 'down', peer: serverOf(link) })
    } catch (error) {
      down.delete(link.key)
      log(`bot link: ${reasonOf(error)}`)
    }
  }
  async function letGoOn(link: ServerLink, entry: RemoteEntry | undefined) {
    const server = await whoAnswers(link.origin, { fetch, clock })
    if (server?.environmentId !== link.environmentId || !isUp(entry)) return
    down.delete(link.key)
    await here?.change({ tunnel: 'up', peer: serverOf(link) })
  }

  async function pair({ key }: OwnServer) {
    const server = own.place(key)
    const entry = servers().find(({ id }) => id === server?.id)
    if (!here || !server || !entry || !isDue(key) || !server.reachable()) return
    const outcome = await pairing
      .pair(server, {
        here,
        viaTunnel: entry.ssh !== undefined,
        isKnownOtherwise: (lentAs(entry.id) ?? server.environmentId) !== server.environmentId,
        isWanted: () => !switchedOff() && own.place(key) !== null,
      })
      .catch(reasonOf)
    if (outcome === 'unwanted') return
    if (outcome !== 'linked') {
      const waitMs = outcome in REFUSALS ? REFUSALS[outcome as keyof typeof REFUSALS] : UNREACHED_MS
      if (waitMs > 0) retryAt.set(key, clock.now() + waitMs)
      refusals.set(key, outcome)
      log(`bot link: a server of your own is not linked (${outcome})`)
      return
    }
    retryAt.delete(key)
    refusals.delete(key)
    const { origin, environmentId } = server
    const made: ServerLink = {
      ...{ key: key.slice(1), role: 'dialer', kind: 'server', origin, environmentId },
      ...{ via: entry.ssh && 'tunnel', held: false, needsPairing: false, changed: false },
    }
    known = [...known.filter((link) => link.key !== made.key), made]
  }

  function status(key: ServerKey): string | null {
    const link = known.find((one) => serverOf(one) === key)
    const refusal = refusals.get(key)
    if (!link) return refusal ?? null
    if (link.held || down.has(link.key)) return 'held'
    return link.needsPairing ? (refusal ?? 'pairing') : 'linked'
  }

  return {
    /** Brings every link in line with the switch, the list and the tunnels. Fails when this computer's server does. */
    reconcile,
    /** Whether a server may link the My Cloud of the account in use: another one's word counts for theirs alone. */
    mayLinkCloud({ key }: Pick<LinkedServer, 'key'>): boolean {
      const place = own.places()?.find((one) => one.key === key)
      return place !== undefined && mayLink(place)
    },
    /** At once, and not only with the next look: a port without its tunnel may be anybody's. */
    tunnelsChanged() {
      for (const link of known.filter(({ via }) => via === 'tunnel')) {
        if (!isUp(entryAt(link))) void hold(link)
        else if (link.held || down.has(link.key)) look()
      }
    },
    /** The person turned the switch on again. */
    retryNow() {
      retryAt.clear()
      consent.askAnew()
    },
    /** Whether there is a link, or may be one soon. */
    any: () => known.length > 0 || isWaiting,
    /** Those whose link worked at the last look. */
    ready: () => working.filter(({ key }) => known.some((link) => serverOf(link) === key)),
    /** The identities of those whose link ended at the last look. */
    ended: () => ended,
    /** How a server's link stands, for Settings. Null for one that was never asked. */
    status,
    /** Changes with the status of any server. */
    said: () => JSON.stringify([known.map((link) => [link.key, status(serverOf(link))]), [...refusals]]),
    offered: offers.now,
  }
}
