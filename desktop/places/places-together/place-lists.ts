import { isDeepStrictEqual } from 'node:util'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { wait } from '../../ground/clock.ts'
import { readJson, send } from '../../ground/requests.ts'
import { BOTS_ROUTE, botsOfPlace } from './bot-rows.ts'
import type { BotHome, PlaceList } from './listed-bots.ts'
import { AIS_ROUTE, readyAis } from './ready-ais.ts'
import type { TogetherFacts } from './together-facts.ts'

/** The first page of a launch has the network to itself. */
export const START_QUIET_MS = 15_000
const CLOUD_EVERY_MS = 60_000
const FRESH_MS = 4_000
/** Long enough for the service to be asked anew. */
const WAKING_ASK_MS = 6_000
const WAKING_ASKS = 10
const TIMEOUT_MS = 10_000
/** Room for the whole messages of hundreds of bots, of which a row keeps the start. */
const ANSWER_MAX_BYTES = 32 * 2 ** 20

type Found = Omit<PlaceList, 'readAt'>

export type PlaceLists = ReturnType<typeof createPlaceLists>

/**
 * The bots of this computer and of My Cloud, each as the place gave them last. Reading wakes no Cloud: it is asked once
 * a minute at most, while the person is at the window, and only when the hosted service has just said that it is awake.
 */
export function createPlaceLists({
  cloud,
  powerChecked,
  local,
  cloudFetch,
  fallsAsleep,
  focused,
  clock,
  today,
  startQuietMs = START_QUIET_MS,
  active,
  changed,
}: Pick<
  TogetherFacts,
  'cloud' | 'powerChecked' | 'local' | 'cloudFetch' | 'fallsAsleep' | 'focused' | 'clock' | 'today' | 'startQuietMs'
> & {
  /** Whether the places are used together now. */
  active: () => boolean
  changed: () => void
}) {
  const firstAsk = clock.now() - CLOUD_EVERY_MS + startQuietMs
  const nothing = () => ({
    lists: new Map<BotHome, PlaceList>(),
    reads: new Map<BotHome, Promise<void>>(),
    aisWanted: new Set<BotHome>(),
    cloudAskedAt: firstAsk,
    /** My Cloud turned this window away. It isn't asked again before its own page has loaded. */
    turnedAway: false,
  })
  /** All that belongs to one account, Cloud and workspace. A read that ends for an earlier one is thrown away. */
  let held = nothing()

  const isOver = (since: number | undefined, ms: number) => since === undefined || clock.now() - since >= ms

  function keep(home: BotHome, found: Found) {
    const before = held.lists.get(home)
    const seenAt = found.state === 'ready' ? today() : found.seenAt
    held.lists.set(home, { ...found, seenAt, readAt: clock.now() })
    if (!before || !isDeepStrictEqual(shownOf(before), shownOf(found))) changed()
  }

  /** Reads a place again when that is due, or joins the read under way. Never fails. */
  function refresh(home: BotHome): Promise<void> {
    const mine = held
    const running = mine.reads.get(home)
    if (running) return running
    if (!active() || !isDue(home)) return Promise.resolve()
    const read = look(home, mine)
      .then((found) => {
        if (mine === held && active()) keep(home, found)
      })
      .finally(() => mine.reads.delete(home))
    mine.reads.set(home, read)
    return read
  }

  function isDue(home: BotHome): boolean {
    const list = held.lists.get(home)
    if (home === 'computer') return isOver(list?.readAt, FRESH_MS) || needsAis(home)
    if (held.turnedAway || !focused()) return false
    if (cloud().asleep) {
      // Nobody was asked, so that it is read at once when it wakes.
      keep(home, staying(list, 'asleep'))
      return false
    }
    if (!cloud().waking && !isOver(held.cloudAskedAt, CLOUD_EVERY_MS)) return false
    held.cloudAskedAt = clock.now()
    return true
  }

  /** While My Cloud wakes, the service alone is asked: the list is there as soon as it can be. */
  async function powerOnceAwake(mine: typeof held): Promise<boolean> {
    for (let asked = 1; ; asked += 1) {
      const isSaid = await powerChecked()
      if (!isSaid || !cloud().waking || mine !== held || asked === WAKING_ASKS) return isSaid
      await wait(clock, WAKING_ASK_MS)
    }
  }

  async function look(home: BotHome, mine: typeof held): Promise<Found> {
    const before = mine.lists.get(home)
    try {
      if (home === 'cloud') {
        if (!(await powerOnceAwake(mine)) || mine !== held) return staying(before, 'offline')
        if (cloud().asleep || cloud().waking) {
          // As soon as it is awake, it may be asked.
          mine.cloudAskedAt = firstAsk
          return staying(before, 'asleep')
        }
      }
      const bots = await ask(home, BOTS_ROUTE)
      if (typeof bots === 'string') return turnedDown(bots)
      const ais = await aisOf(home, mine)
      if (ais === 'signin') return turnedDown(ais)
      return { state: 'ready', ...botsOfPlace(bots.json, home), ...ais }
    } catch {
      return staying(before, 'offline')
    }

    function turnedDown(state: Exclude<PlaceList['state'], 'ready'>): Found {
      if (state !== 'signin') return staying(before, state)
      mine.turnedAway = true
      return { state, bots: [], sections: [] }
    }
  }

  /** What a place answers, or the state that it is in when it gives nothing. */
  async function ask(home: BotHome, route: string) {
    const init = { wholeMs: TIMEOUT_MS, clock }
    const answer = await (home === 'computer'
      ? local(route, init)
      : send(cloud().origin + route, {
          ...init,
          fetch: cloudFetch,
          credentials: 'include',
          headers: BACKGROUND_HEADERS,
        }))
    if (answer.ok) {
      const read = await readJson(answer, ANSWER_MAX_BYTES)
      return typeof read === 'string' ? 'offline' : read
    }
    answer.body?.cancel().catch(() => {})
    if (home === 'cloud' && fallsAsleep(answer)) return 'asleep'
    return home === 'cloud' && (answer.status === 401 || answer.status === 403) ? 'signin' : 'offline'
  }

  const needsAis = (home: BotHome) => held.aisWanted.has(home) && isOver(held.lists.get(home)?.aisAt, CLOUD_EVERY_MS)

  /** The AIs go with a read of the bots when somebody wants them. A failure counts as an answer for a minute. */
  async function aisOf(home: BotHome, mine: typeof held) {
    const { ais, aisAt } = mine.lists.get(home) ?? {}
    if (mine !== held || !needsAis(home)) return { ais, aisAt }
    mine.aisWanted.delete(home)
    const answer = await ask(home, AIS_ROUTE).catch(() => 'offline' as const)
    if (answer === 'signin') return answer
    return { ais: typeof answer === 'string' ? ais : readyAis(answer.json), aisAt: clock.now() }
  }

  return {
    refresh,
    list: (home: BotHome) => held.lists.get(home),
    /** Settles once the place's AIs are known as well as they can be now. */
    async withAis(home: BotHome) {
      if (!isOver(held.lists.get(home)?.aisAt, CLOUD_EVERY_MS)) return
      held.aisWanted.add(home)
      await refresh(home)
    },
    /** My Cloud's own page stands in the window: it is signed in there. */
    cloudShown() {
      if (held.turnedAway) Object.assign(held, { turnedAway: false, cloudAskedAt: firstAsk })
    },
    any: () => held.lists.size > 0,
    drop() {
      held = nothing()
    },
  }
}

const staying = (before: PlaceList | undefined, state: PlaceList['state']): Found => ({
  bots: [],
  sections: [],
  ...before,
  state,
})

/** What a page can tell apart. */
const shownOf = ({ state, bots, sections, newBot, ais }: Found) => [state, bots, sections, newBot, ais]
