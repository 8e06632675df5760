import * as v from 'valibot'
import { realClock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { type EnvironmentEntry, isRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isHandSaved } from '../environments/hand-saved.ts'
import { askHere } from './ask-here.ts'
import { type OwnServer, type OwnServers, type ServerKey, type ServerState, serverKey } from './listed-bots.ts'
import { type HeldServer, type LookNeeds, lookAtServer, turnedOff } from './look-at-server.ts'
import { createSeenServers, type KeptServer, rowsOf } from './seen-servers.ts'
import { wayTo } from './way-to-server.ts'

/** Each server is asked at most this often, and only while the person uses the window. */
const EVERY_MS = 60_000
const RECONNECTING_MS = 120_000
/** Servers that answer so soon are listed then, however long another hangs. */
const SOON_MS = 1_000
const NOTHING_LISTED = '[]'

const config = cleaner(v.looseObject({}))
const offersList = v.object({ features: v.object({ allPlaces: v.literal(true) }) })
const ownIdentity = cleaner(v.object({ environmentId: v.pipe(v.string(), v.nonEmpty()) }))

interface Needs extends Omit<LookNeeds, 'clock' | 'date'>, Partial<Pick<LookNeeds, 'clock' | 'date'>> {
  /** The saved places, in their order. */
  readonly environments: () => readonly EnvironmentEntry[]
  /** Whether one that isn't among them was taken off by the person, and not lost with a broken file. */
  readonly isWhole: () => boolean
  /** Asks this computer's server, as its owner, by a route. */
  readonly local: Fetch
  /** My Cloud's address. It is never asked here. */
  readonly mine: () => string | undefined
  /** The saved entry of the server where the person's bots live, if they live at one of their own. */
  readonly home: () => string | undefined
  readonly file: JsonFile
  readonly account: () => string | undefined
  /** The person's one switch for the list. */
  readonly switchedOn: () => boolean
  readonly focused: () => boolean
  /** What a page draws of it has changed. */
  readonly changed: () => unknown
  /** How long a launch is left alone. */
  readonly quietMs?: number
  readonly log: Log
}

/**
 * The person's own servers and home computers with their bots. One is listed once its sign-in in this window has proved
 * to be its one owner's, and from then on only while the same server answers.
 */
export function createOwnServers({
  environments,
  isWhole,
  local,
  mine,
  home,
  file,
  account,
  switchedOn,
  focused,
  changed,
  quietMs = 0,
  log,
  ...given
}: Needs): OwnServers {
  const looking: LookNeeds = { clock: realClock, date: Date.now, ...given }
  const { clock, placeOff, tunnel } = looking
  const seen = createSeenServers({ file, log })
  const firstReadAt = clock.now() - EVERY_MS + quietMs
  /** All that a forget clears. Whatever still runs for an earlier one changes nothing. */
  const nothing = (told: string) => ({
    account: account() ?? '',
    held: new Map<string, HeldServer>(),
    /** By saved entry: what it is being asked, and what came of it last. */
    looks: new Map<string, Promise<void>>(),
    found: new Map<string, HeldServer | 'drop' | undefined>(),
    loaded: false,
    isRead: false,
    readAt: firstReadAt,
    reading: undefined as Promise<void> | undefined,
    told,
  })
  let memory = nothing(NOTHING_LISTED)
  const offer = { on: false, askedAt: Number.NEGATIVE_INFINITY, asking: undefined as Promise<void> | undefined }
  /** This computer's own server. */
  let self: string | undefined

  const failed = (error: unknown): undefined => {
    log(`own places: ${reasonOf(error)}`)
  }
  const isOn = () => offer.on && switchedOn()
  const canList = () => offer.on && self !== undefined
  const candidates = () =>
    environments()
      .filter(isRemote)
      .filter((entry) => isHandSaved(entry) && entry.origin !== mine())

  function forget() {
    // A page that shows some of them hears of the next look, whatever that finds.
    memory = nothing(memory.told === NOTHING_LISTED ? NOTHING_LISTED : '')
  }

  function tell() {
    try {
      changed()
    } catch (error) {
      failed(error)
    }
  }

  /** Whether this computer's server offers the list. One that is just starting doesn't take it back. */
  async function askOffer() {
    const before = canList()
    const said = config(await askHere('/api/config', { local, clock }))
    if (said) offer.on = v.is(offersList, said)
    if (offer.on) self ??= ownIdentity(await askHere(DESCRIPTOR, { local, clock }))?.environmentId
    if (canList() === before) return
    if (before) forget()
    tell()
    if (!before) look()
  }

  function look() {
    if (!switchedOn()) {
      if (memory.loaded) forget()
      return
    }
    if (!offer.asking && clock.now() - offer.askedAt >= EVERY_MS) {
      offer.askedAt = clock.now()
      offer.asking = askOffer()
        .catch(failed)
        .finally(() => {
          offer.asking = undefined
        })
    }
    if (!canList()) return
    load()
    if (!memory.reading && focused() && clock.now() - memory.readAt >= EVERY_MS) void read()
  }

  /** Lists what the servers gave last, until they answer themselves. */
  function load() {
    if (memory.account !== (account() ?? '')) forget()
    if (memory.loaded) return
    memory.loaded = true
    const keys = new Set<ServerKey>()
    for (const { id } of candidates()) {
      const environmentId = seen.pin(id)
      const key = environmentId && serverKey(environmentId)
      if (!key || keys.has(key)) continue
      const kept = seen.of(memory.account, key)
      const server = placeOff(key) ? turnedOff(environmentId, kept) : kept && fromFile(environmentId, kept)
      if (!server) continue
      keys.add(key)
      memory.held.set(id, server)
    }
    // A page may have asked before anybody was known to be signed in.
    if (keys.size) tellNews()
  }

  function read(): Promise<void> {
    const mine = memory
    mine.readAt = clock.now()
    mine.reading = readAll(mine)
      .catch(failed)
      .finally(() => {
        mine.reading = undefined
      })
    return mine.reading
  }

  async function readAll(mine: typeof memory) {
    const looks = candidates().map((entry) => ask(entry, mine))
    const callOff = clock.after(SOON_MS, () => settle(mine))
    await Promise.all(looks)
    callOff()
    mine.isRead = true
    settle(mine)
  }

  /** One question after the other, so that the newest answer counts. */
  function ask(entry: RemoteEntry, mine: typeof memory): Promise<void> {
    const { id } = entry
    const before = mine.looks.get(id)
    const look = async () => {
      await before
      const known = { pin: seen.pin(id), held: mine.held.get(id), self: self ?? '' }
      const outcome = await lookAtServer(entry, known, looking).catch(failed)
      mine.found.set(id, outcome)
    }
    const asked = look()
    mine.looks.set(id, asked)
    return asked
  }

  /** Carries what servers have answered into memory, into the file and onto the page. */
  function settle(mine: typeof memory) {
    if (memory !== mine || mine.account !== (account() ?? '') || !isOn()) return
    const { found } = mine
    const next = new Map<string, HeldServer>()
    const listed = new Set<ServerKey>()
    const dropped = new Set<ServerKey>()
    const saved = candidates()
    /** Whoever asks a server hears its id, and could say that it is that one, or make up another with the same key. */
    const isAnothers = (id: string, { environmentId, key }: HeldServer) =>
      seen.pin(id) !== environmentId &&
      saved.some((other) => {
        const pin = seen.pin(other.id)
        if (pin === environmentId) return found.get(other.id) !== 'drop'
        return pin !== undefined && serverKey(pin) === key
      })
    for (const { id } of saved) {
      const outcome = found.get(id) ?? memory.held.get(id)
      if (outcome === 'drop') {
        const pin = seen.pin(id)
        if (pin) dropped.add(serverKey(pin))
        // Two addresses of one server are one place: the first that proved it.
      } else if (outcome && !listed.has(outcome.key) && !isAnothers(id, outcome)) {
        listed.add(outcome.key)
        next.set(id, outcome)
      }
    }
    memory.held = next

    seen.keep({
      answered: new Map(saved.map(({ id }) => [id, next.get(id)?.environmentId])),
      account: memory.account,
      servers: places().filter(({ off }) => !off),
      gone: (key) => dropped.has(key) && !listed.has(key),
    })
    tellNews()
  }

  /** Only what a page would draw otherwise than before. */
  function tellNews() {
    const drawn = JSON.stringify(places().map(({ lastSeenAt: _, ...server }) => server))
    if (drawn === memory.told) return
    memory.told = drawn
    tell()
  }

  const shownState = ({ state, failingSince }: HeldServer): ServerState =>
    failingSince !== undefined && clock.now() - failingSince >= RECONNECTING_MS ? 'offline' : state

  /** What is listed, with the saved entry that it stands for. */
  const listed = () =>
    candidates().flatMap((entry) => {
      const server = memory.held.get(entry.id)
      return server ? [{ entry, server, name: nameOf(entry) }] : []
    })

  const places = (): OwnServer[] =>
    listed().map(({ entry, server: { failingSince, ...server }, name }) => ({
      ...server,
      name,
      state: shownState({ ...server, failingSince }),
      ...(entry.id === home() && { home: true as const }),
    }))

  const wayBehind = (entry: RemoteEntry, environmentId: string) => ({
    ...{ id: entry.id, origin: entry.origin, name: nameOf(entry), environmentId },
    reachable: () => wayTo(entry, tunnel) === 'up',
  })

  function find(key: string) {
    const found = isOn() ? listed().find(({ server }) => server.key === key) : undefined
    return found?.server.off ? undefined : found
  }

  return {
    on: isOn,
    look,
    async again(key) {
      const mine = memory
      const entry = find(key)?.entry
      if (entry) await ask(entry, mine)
      settle(mine)
    },
    places: () => (isOn() && canList() ? places() : null),
    isRead: () => memory.isRead,
    place(key) {
      const found = find(key)
      return found ? { ...wayBehind(found.entry, found.server.environmentId), state: shownState(found.server) } : null
    },
    proved(environmentId) {
      const key = serverKey(environmentId)
      const found = find(key)
      const isListed = found?.server.environmentId === environmentId
      const entry = isListed ? found.entry : candidates().find(({ id }) => seen.pin(id) === environmentId)
      return entry && !placeOff(key) ? wayBehind(entry, environmentId) : null
    },
    row: (key, botId) => find(key)?.server.bots.find(({ id }) => id === botId) ?? null,
    pin: seen.pin,
    letIn(id, environmentId) {
      if ((seen.pin(id) ?? environmentId) === environmentId) return
      seen.unpin(id)
      forget()
    },
    knows: (key) => offer.on && seen.pins().some((pin) => serverKey(pin) === key),
    isDropped: (environmentId) =>
      placeOff(serverKey(environmentId)) ||
      (isWhole() && !candidates().some(({ id }) => seen.pin(id) === environmentId)),
    switchedOff() {
      forget()
      if (offer.on) seen.forget(memory.account)
    },
    forget,
    close: forget,
    settled: () => memory.reading ?? offer.asking ?? Promise.resolve(),
  }
}

const nameOf = ({ name }: RemoteEntry) => name.trim().slice(0, 80)

const fromFile = (environmentId: string, kept: KeptServer): HeldServer => {
  const key = serverKey(environmentId)
  const { kind, lastSeenAt } = kept
  return {
    ...{ key, environmentId, kind, lastSeenAt, bots: rowsOf(key, kept) },
    ...{ state: 'reconnecting', sections: [], newBot: false },
  }
}
