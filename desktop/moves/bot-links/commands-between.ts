import * as v from 'valibot'
import type { Clock } from '../../ground/clock.ts'
import { cleaner, fittingItems } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { placeKey } from '../../ground/place-key.ts'
import type { Fetch } from '../../ground/requests.ts'
import { askSignedInBehind } from '../../places/places-together/ask-signed-in.ts'
import type { CommandSwitch, CommandsBetween } from '../../places/places-together/command-switches.ts'
import { isAble, whoAnswers } from '../../places/places-together/who-answers.ts'
import type { LinkedServer } from './own-server-links.ts'
import type { CloudOfLinks, ServerCloudStatus } from './server-cloud-links.ts'

/** Settings asks each time that it is drawn. */
const FRESH_MS = 20_000
const ANSWERS_MS = 20_000
const ROUTE = '/api/bot-link/commands'

type State = 'ready' | 'asleep' | 'outdated' | 'refused' | 'unreached'
/** What a place's answer means for its switches. Any other means that it couldn't be reached. */
const STATES: Readonly<Record<number, State>> = { 200: 'ready', 401: 'refused', 403: 'refused', 404: 'outdated' }

/** Whether the bots of a place may run commands where this is kept. */
const grant = v.object({ id: v.string(), kind: v.string(), on: v.optional(v.unknown()) })
type Grant = v.InferOutput<typeof grant>
const readGrants = cleaner(v.object({ places: fittingItems(grant) }))

interface Answered {
  readonly state: State
  readonly grants: readonly Grant[]
}
const silent = (state: State): Answered => ({ state, grants: [] })

/**
 * The switches for commands between My Cloud and each server that links it. Every place keeps its own, and is asked over
 * the window's sign-in there, only when Settings asks.
 */
export function createCommandsBetween({
  servers,
  cloudOf,
  cloud,
  cloudId,
  awake,
  fetch,
  cookieFetch,
  clock,
  log,
}: {
  servers: () => readonly LinkedServer[]
  /** What a server said last of its link to My Cloud. */
  cloudOf: (environmentId: string) => ServerCloudStatus | undefined
  cloud: () => CloudOfLinks
  /** My Cloud's identity, by this computer's own link to it. */
  cloudId: () => string | undefined
  /** Whether the hosted service says just now that My Cloud is awake. */
  awake: () => Promise<boolean>
  fetch: Fetch
  /** With the window's sign-ins. */
  cookieFetch: Fetch
  clock: Clock
  log: Log
}): CommandsBetween {
  type Rows = readonly CommandSwitch[]
  /** The read that counts. It is shared for the same pairs alone, and no longer once a switch was turned. */
  let last: { readonly pairs: string; readonly rows: Promise<Rows>; readAt?: number } | undefined

  /** Only a server that links this very Cloud has switches. */
  function linked() {
    const id = cloudId()
    if (id === undefined) return undefined
    const both = servers().filter(({ environmentId }) => {
      const status = cloudOf(environmentId)
      return status?.on && status.cloud === id
    })
    return { id, servers: both }
  }

  async function ask(origin: string, change?: { readonly peer: string; readonly on: boolean }): Promise<Answered> {
    const sending = { fetch: cookieFetch, clock, wholeMs: ANSWERS_MS, ...(change && { method: 'PUT', json: change }) }
    const answer = await askSignedInBehind(origin, ROUTE, sending)
    if (answer.outcome === 'nothing') return silent('unreached')
    const { places: grants = [] } = (answer.outcome === 'answer' && readGrants(answer.json)) || {}
    return { state: STATES[answer.status] ?? 'unreached', grants }
  }

  async function askServer({ origin, environmentId, up }: LinkedServer, change?: Parameters<typeof ask>[1]) {
    if (!up()) return silent('unreached')
    const server = await whoAnswers(origin, { fetch, clock })
    if (server?.environmentId !== environmentId || !up()) return silent('unreached')
    return isAble(server, 'botLinkCommands') ? ask(origin, change) : silent('outdated')
  }

  /** Never wakes it. */
  async function askCloud(change?: Parameters<typeof ask>[1]) {
    const { origin, signedOut } = cloud()
    if (origin === undefined || signedOut) return silent('unreached')
    const isAwake = !cloud().asleep && (await awake().catch(() => false)) && !cloud().asleep
    return isAwake ? ask(origin, change) : silent('asleep')
  }

  async function readAll({ id, servers }: NonNullable<ReturnType<typeof linked>>): Promise<Rows> {
    if (servers.length === 0) return []
    const [ofCloud, ...ofServers] = await Promise.all([askCloud(), ...servers.map((server) => askServer(server))])
    return servers.flatMap(({ key, environmentId }, at) => {
      const ofServer = ofServers[at] ?? silent('unreached')
      return [
        ...row({ from: 'cloud', to: key }, ofServer, { id, kind: 'cloud' }),
        ...row({ from: key, to: 'cloud' }, ofCloud, { id: environmentId, kind: 'server' }),
      ]
    })
  }

  async function read(): Promise<Rows> {
    const both = linked()
    if (!both) return []
    const pairs = JSON.stringify([both.id, ...both.servers.map(({ key, origin, up }) => [key, origin, up()])])
    const isFresh = last?.readAt === undefined || clock.now() - last.readAt < FRESH_MS
    if (last?.pairs === pairs && isFresh) return last.rows
    const mine: typeof last = { pairs, rows: readAll(both) }
    last = mine
    const rows = await mine.rows
    mine.readAt = clock.now()
    return rows
  }

  return {
    read,
    async set(from, to, on) {
      const both = linked()
      const key = from === 'cloud' ? to : to === 'cloud' ? from : undefined
      const server = both?.servers.find((one) => one.key === key)
      if (!both || !server) throw new Error('That place does not work with My Cloud now.')
      const { state } = await (from === 'cloud'
        ? askServer(server, { peer: placeKey(both.id), on })
        : askCloud({ peer: placeKey(server.environmentId), on }))
      if (state !== 'ready') {
        log(`bot link: running commands between places was not changed (${state})`)
        throw new Error(state)
      }
      last = undefined
      return read()
    },
  }
}

/** None for a link that the place doesn't list yet, or no longer. */
function row(
  between: Pick<CommandSwitch, 'from' | 'to'>,
  { state, grants }: Answered,
  { id, kind }: Pick<Grant, 'id' | 'kind'>,
): readonly CommandSwitch[] {
  const found = grants.find((one) => one.id === id && one.kind === kind)
  return state === 'ready' && !found ? [] : [{ ...between, on: found?.on === true, state }]
}
