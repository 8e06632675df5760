import type { Child } from '../../../platform/children.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import { type ChatPlace, type ChatSessions, isServerKey, type OwnServers, type ServerKey } from './listed-bots.ts'
import { createMadeSessions } from './made-sessions.ts'
import { openPlaceSession, type PlaceSession, tellClosed } from './place-session.ts'
import { createServerSessions, type ServerPlace } from './server-sessions.ts'

/** The longest that a click waits for My Cloud to wake and to let this computer in. */
const OPEN_WAIT_MS = 60_000
/** A place that refuses each session gets no other one before: My Cloud's cost codes, by which all Clouds are opened. */
const RENEWED_MS = { cloud: 5 * 60_000, server: 5_000 }
const MAX_OWED = 20
/** A sign-out removes several cookies, and a renewed sign-in replaces one. */
const COOKIES_SETTLE_MS = 500

/** Where a click on a bot leads now. Its scope is what has to stay the same for a session there. */
interface Place {
  readonly key: ChatPlace
  readonly origin: string
  readonly scope: string
  /** Missing for My Cloud. */
  readonly server?: ServerPlace
}
/** A place's session, or the one attempt at it that all clicks share. */
interface Slot {
  readonly place: Place
  opened: Promise<boolean>
  session?: PlaceSession
}
interface Ended {
  readonly place: Place
  readonly session: PlaceSession
}

/**
 * Keeps at most one session at My Cloud and at each server of the person's own, with which this computer's server forwards
 * conversations with the bots there. Each is opened by the first click on such a bot, and lives in memory only.
 */
export function createChatSessions({
  cloud,
  grant,
  wake,
  server,
  fetch,
  cookieFetch,
  servers,
  file,
  signIns,
  clock = realClock,
  log,
}: {
  cloud: () => { readonly origin: string | undefined; readonly account: string | undefined; readonly asleep: boolean }
  /** A code that lets into My Cloud once. */
  grant: () => Promise<{ readonly origin: string; readonly code: string }>
  wake: () => Promise<unknown>
  /** This computer's. */
  server: () => Pick<Child, 'post'> | undefined
  /** Without cookies, and ended by nobody: a token that is on its way must arrive to be signed out. */
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  servers: Pick<OwnServers, 'place'>
  file: JsonFile
  /** Tells of each host at which a cookie of the window's was removed. */
  signIns: (removed: (domain: string) => void) => unknown
  clock?: Clock
  log: Log
}): ChatSessions {
  const made = createMadeSessions({ file, log })
  const atServers = createServerSessions({ fetch, cookieFetch, made, clock })
  const slots = new Map<ChatPlace, Slot>()
  /** When a place last refused a session. */
  const renewedAt = new Map<ChatPlace, number>()
  /** Sessions whose server couldn't be told that they are over. */
  let owed: readonly Ended[] = []
  const swept = new Set<ServerKey>()
  const doubted = new Set<ServerKey>()
  let settling: (() => void) | undefined
  let watching = false

  function placeNow(key: ChatPlace): Place | undefined {
    if (key === 'cloud') {
      const { origin, account = '' } = cloud()
      return origin === undefined ? undefined : { key, origin, scope: `${origin}\n${account}` }
    }
    const server = isServerKey(key) ? servers.place(key) : null
    if (!server?.reachable()) return undefined
    const { id, origin, environmentId } = server
    return { key, origin, scope: [id, origin, environmentId].join('\n'), server: { ...server, key } }
  }
  const isSame = ({ key, scope }: Place) => placeNow(key)?.scope === scope

  function post(message: object) {
    try {
      server()?.post(message)
    } catch (error) {
      log(`place chat: server not told (${reasonOf(error)})`)
    }
  }
  const tell = ({ place, session }: Slot) => session?.tell(post, place.key, place.server?.name)

  function open(place: Place): Slot {
    const slot: Slot = { place, opened: Promise.resolve(false) }
    slots.set(place.key, slot)
    slot.opened = attempt(slot)
    return slot
  }

  async function attempt(slot: Slot): Promise<boolean> {
    const { place } = slot
    const { key, server } = place
    const isWanted = () => slots.get(key) === slot && isSame(place)
    try {
      const session = await (server ? atServers.open(server, isWanted) : openAtCloud(place.origin, isWanted))
      const isRight = !server || session.environmentId === server.environmentId
      if (!isRight || !isWanted()) {
        void end({ place, session })
        throw new Error(isRight ? 'let go' : 'another server answered')
      }
      slot.session = session
      tell(slot)
      if (server) watchSignIns()
      return true
    } catch (error) {
      log(`place chat: no session${server ? ' at a server' : ''} (${reasonOf(error)})`)
      if (slots.get(key) === slot) slots.delete(key)
      return false
    }
  }

  /** A Cloud that wakes, or is just moving, lets nobody in at first. Its refusal is the last word. */
  async function openAtCloud(origin: string, isWanted: () => boolean): Promise<PlaceSession> {
    if (cloud().asleep) await wake().catch(() => {})
    const end = clock.now() + OPEN_WAIT_MS
    /** There are few: the same one is tried until the Cloud has had it. */
    let given: Awaited<ReturnType<typeof grant>> | undefined
    let wasLost = false
    for (let tries = 1; isWanted(); tries += 1) {
      try {
        const now = given ?? (await grant())
        if (now.origin !== origin) throw new Error('no grant for this Cloud')
        given = now
        return await openPlaceSession(origin, now.code, { fetch, clock })
      } catch (error) {
        const { status = 0 } = error as { status?: number }
        const isRefused = status >= 400 && status < 500
        if ((isRefused && !wasLost) || clock.now() >= end) throw error
        // It may have let this computer in before, with an answer that never came.
        if (isRefused) given = undefined
        wasLost = given !== undefined
        await wait(clock, Math.min(2_000 * tries, 5_000))
      }
    }
    throw new Error('let go')
  }

  /** Ends a session at its place. A server has to say first that it is still the same one: the network can be another. */
  async function end(ended: Ended) {
    const { server } = ended.place
    if (!server || (await atServers.isStill(server))) return signOut(ended)
    owed = [...owed, ended].slice(-MAX_OWED)
  }
  async function signOut({ place: { server }, session }: Ended) {
    const isOver = await session.signOut()
    if (isOver && server && session.id) made.remove(server.key, [session.id])
  }
  async function signOutOwed(ended: Ended) {
    const { server } = ended.place
    if (!server || !(await atServers.isStill(server)) || !owed.includes(ended)) return
    owed = owed.filter((other) => other !== ended)
    await signOut(ended)
  }

  async function letGo(key: ChatPlace) {
    const slot = slots.get(key)
    slots.delete(key)
    // The token of one that is still being opened is signed out when it comes.
    if (!slot?.session) return
    tellClosed(post, key)
    await end({ place: slot.place, session: slot.session })
  }

  async function close(key?: ChatPlace) {
    if (key !== undefined) return letGo(key)
    settling?.()
    settling = undefined
    doubted.clear()
    await Promise.all([...slots.keys()].map(letGo))
  }

  /** The person can sign this window out of a server, there or here. What was opened on its strength ends with it. */
  function watchSignIns() {
    if (watching) return
    watching = true
    try {
      signIns(doubt)
    } catch (error) {
      log(`place chat: sign-ins not watched (${reasonOf(error)})`)
    }
  }
  function doubt(domain: string) {
    const host = domain.replace(/^\./, '')
    for (const { place, session } of slots.values())
      if (place.server && session && new URL(place.origin).hostname === host) doubted.add(place.server.key)
    if (doubted.size === 0 || settling) return
    settling = clock.after(COOKIES_SETTLE_MS, () => {
      settling = undefined
      const keys = [...doubted]
      doubted.clear()
      for (const key of keys) void recheck(key)
    })
  }
  async function recheck(key: ServerKey) {
    const slot = slots.get(key)
    if (!slot?.session || !slot.place.server || !isSame(slot.place)) return
    const whose = await atServers.whose(slot.place.server)
    if ((whose === 'signed-out' || whose === 'not-own') && slots.get(key) === slot) await letGo(key)
  }

  /** Ends what an earlier launch left open, once for each server. */
  async function sweep(key: ServerKey) {
    const server = placeNow(key)?.server
    if (swept.has(key) || slots.has(key) || server?.state !== 'ready') return
    swept.add(key)
    if (!(await atServers.sweep(server))) swept.delete(key)
  }

  return {
    async ensure({ fresh = false, place: key = 'cloud' } = {}) {
      const place = placeNow(key)
      const before = slots.get(key)
      const waits = RENEWED_MS[key === 'cloud' ? key : 'server']
      const isDue = clock.now() - (renewedAt.get(key) ?? Number.NEGATIVE_INFINITY) >= waits
      const isRefused = fresh && isDue && before?.session
      if (isRefused) renewedAt.set(key, clock.now())
      const isOver = before && (before.place.scope !== place?.scope || isRefused)
      // What My Cloud refuses, or another account, puts every session in doubt.
      if (isOver) void close(key === 'cloud' ? undefined : key)
      if (!place) return { ok: false }
      const slot = slots.get(key) ?? open(place)
      // This computer's server may have started anew since it was told.
      tell(slot)
      // The service knows then that it wakes, and says so to everybody.
      if (key === 'cloud' && slot.session && cloud().asleep) await wake().catch(() => {})
      return { ok: await slot.opened }
    },
    close,
    async reconcile() {
      const due = owed
      for (const { place } of slots.values()) {
        const now = placeNow(place.key)
        const isOver = now?.scope !== place.scope || now.server?.state === 'signed-out'
        if (place.server && isOver) void letGo(place.key)
      }
      await Promise.all([...due.map(signOutOwed), ...made.servers().map(sweep)])
    },
    drop(origin) {
      owed = owed.filter(({ place }) => place.origin !== origin)
      for (const { place } of [...slots.values()].filter(({ place }) => place.origin === origin)) {
        slots.delete(place.key)
        tellClosed(post, place.key)
      }
    },
  }
}
