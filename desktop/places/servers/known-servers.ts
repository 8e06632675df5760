import { networkInterfaces } from 'node:os'
import * as v from 'valibot'
import type { Profiles } from '../../../platform/profiles.ts'
import { type Clock, realClock, type StartWatch, startWatch } from '../../ground/clock.ts'
import { cleaner, fittingEntries } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import { identity, LOOK_MS, whoAnswers } from '../places-together/who-answers.ts'
import { readDescriptor } from './descriptor.ts'
import { allowedServerOrigin, changesWithNetwork } from './server-address.ts'
import { nameOf, type ServerKeys } from './server-keys.ts'

/** How long nobody else can have come to answer at an address. */
const SURE_MS = 30_000

/** Why nothing was sent with the person's sign-in. */
export class SomebodyElse extends TypeError {}

const document = cleaner(v.object({ v: v.literal(1), servers: fittingEntries(identity) }))

/**
 * Without encryption, a private address is another computer's in the next network. What the app asks there by itself, with
 * the window's sign-in, goes only to the server that the person saw at that address last.
 */
export function createKnownServers({
  file,
  keys,
  fetch: anyFetch,
  cookieFetch: anyCookieFetch,
  isTaken,
  clock = realClock,
  // A computer that slept may wake in another network.
  watch = startWatch,
  addresses = networkInterfaces,
  log,
}: {
  /** Holds no address. */
  readonly file: JsonFile
  readonly keys: ServerKeys
  readonly fetch: Fetch
  readonly cookieFetch: Fetch
  /** Whether another program of this computer has the port of a server here. */
  readonly isTaken: Profiles['isTaken']
  readonly clock?: Clock
  readonly watch?: StartWatch
  /** This computer's own: others, once it has joined or left a network, as when a VPN ends. */
  readonly addresses?: () => unknown
  readonly log: Log
}) {
  const [fetch, cookieFetch] = [toAllowed(anyFetch), toAllowed(anyCookieFetch)]
  const plainFetch = keys.proven(fetch)
  const answers = new Map<string, { readonly age: () => number; readonly who: Promise<string | undefined> }>()
  let held: ReturnType<typeof document>

  /** How long it has been in this network. */
  function stay() {
    const age = watch()
    const network = JSON.stringify(addresses())
    return () => (JSON.stringify(addresses()) === network ? age() : Number.POSITIVE_INFINITY)
  }

  function known() {
    if (!held) {
      try {
        held = document(file.read())
      } catch {
        // None yet.
      }
      held ??= { v: 1, servers: {} }
    }
    return held.servers
  }

  function note(what: string, who: string) {
    const servers = known()
    const name = nameOf(what)
    if (servers[name] === who) return
    held = { v: 1, servers: { ...servers, [name]: who } }
    try {
      file.write(held)
    } catch (error) {
      log(`servers: could not keep who answered (${reasonOf(error)})`)
    }
  }

  function ask(origin: string) {
    const last = answers.get(origin)
    if (last && last.age() < SURE_MS) return last.who
    const who = whoAnswers(origin, { fetch: plainFetch, clock }).then((server) => {
      if (!server) answers.delete(origin)
      return server?.environmentId
    })
    answers.set(origin, { age: stay(), who })
    return who
  }

  /** Whether the one who answers there is noted under this. Whoever is the first to be asked for is. */
  async function isKnown(origin: string, what = origin): Promise<boolean> {
    const who = await ask(origin)
    if (who && !known()[nameOf(what)]) note(what, who)
    return who !== undefined && known()[nameOf(what)] === who
  }

  /**
   * Why the one who answers there may not be whom the person saw last: it is another server, or nobody says who it is, as
   * while a home server starts. A stranger can also be silent at first.
   */
  async function stranger(origin: string, wholeMs = LOOK_MS): Promise<'changed' | 'silent' | undefined> {
    if (await isTaken(origin)) return 'changed'
    const met = changesWithNetwork(origin) && known()[nameOf(origin)]
    if (!met) return undefined
    answers.delete(origin)
    const tellingApart = keys.proven(fetch, 'another')
    const found = await readDescriptor(origin, { fetch: tellingApart, signal: AbortSignal.timeout(wholeMs) })
    if (typeof found === 'string') return 'silent'
    if (found.environmentId !== met) return 'changed'
    answers.set(origin, { age: stay(), who: Promise.resolve(met) })
    return undefined
  }

  /** How long ago the one whom the person lets hear them was there. */
  const heard = new Map<string, () => number>()
  const hearing = (origin: string) => `microphone ${origin}`

  /** Fails unless the window's sign-in may go there. */
  async function meet(origin: string) {
    if (changesWithNetwork(origin) && !(await isKnown(origin)))
      throw new SomebodyElse('Nobody whom the person met answers there.')
  }

  return {
    meet,
    /** Whether it is surely the server that the person let hear them. */
    hears: (origin: string) => !changesWithNetwork(origin) || (heard.get(origin)?.() ?? SURE_MS) < SURE_MS,
    /** Looks who is there, and answers whether the person's yes was for them. */
    async mayHear(origin: string): Promise<boolean> {
      const may = !changesWithNetwork(origin) || (await isKnown(origin, hearing(origin)))
      if (may) heard.set(origin, answers.get(origin)?.age ?? stay())
      return may
    },
    /** The person lets the one who answers there now hear them. */
    async letHear(origin: string) {
      const who = changesWithNetwork(origin) && (await ask(origin))
      if (who) note(hearing(origin), who)
      heard.set(origin, stay())
    },
    /** Without the window's sign-in. It answers who a server is only where that has proved it. */
    plainFetch,
    /** The person connects to whoever says this name there now, whoever had it before. */
    meetAnew: keys.forget,
    /** With the window's sign-in. */
    fetch: (async (url, init) => {
      await meet(new URL(url).origin)
      return cookieFetch(url, init)
    }) satisfies Fetch,
    stranger,
    /** Ask this before the person's sign-in goes there: whether that isn't surely whom they saw there last. */
    isStranger: async (origin: string, wholeMs?: number) => (await stranger(origin, wholeMs)) !== undefined,
    /** A page has come from this address, for the person to see. */
    async arrived(url: string) {
      const origin = URL.parse(url)?.origin
      if (!origin || !changesWithNetwork(origin)) return
      answers.delete(origin)
      const who = await ask(origin)
      if (who) note(origin, who)
    },
  }
}

/** Nobody on the way may read along: an address of that kind is never asked anything. */
const toAllowed =
  (fetch: Fetch): Fetch =>
  async (url, init) => {
    if (!allowedServerOrigin(new URL(url).origin)) throw new TypeError('This address isn’t encrypted.')
    return fetch(url, init)
  }

export type KnownServers = ReturnType<typeof createKnownServers>
