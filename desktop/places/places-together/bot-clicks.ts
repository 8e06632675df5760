import type { Clock } from '../../ground/clock.ts'
import { normalizeOrigin } from '../../ground/saved-places/environments.ts'
import type { MadeHere } from '../switching/new-bot-there.ts'
import { type Click, FORGET_NEW_BOT, NEW_BOT, openBot, type WaitingClick } from '../switching/waiting-click.ts'
import { type BotClicks, type ListedBots, otherHome, type ShownPlace } from './clicks.ts'
import { type BotHome, isServerKey, type PlaceKey, type ServerBehind, type ServerKey } from './listed-bots.ts'

/** A click on a bot is patient with a Cloud that wakes. */
const OPEN_WAIT_MS = 120_000
/** How long a page may take from its session at a server to the bot that it makes there. */
const MAKING_MS = 120_000
const NOT_OPEN = { ok: false } as const

/** Opens listed bots and makes new ones, here or on their own place's page. No page names anything but what is listed. */
export function createBotClicks(
  { active, list, stateOf, withAis, servers, sessions, changed }: ListedBots,
  {
    click,
    placeAt,
    openPlace,
    openServer,
    newBotThere,
    clock,
  }: {
    click: WaitingClick
    /** Which place shows a page at this address. */
    placeAt: (url: string) => ShownPlace
    /** Takes the window there, as a click on the place does. Says itself why it doesn't get there. */
    openPlace: (home: BotHome) => Promise<unknown>
    openServer: (id: string) => Promise<unknown>
    /** Makes a bot in place if that can be done, else on the server's own page. */
    newBotThere: (server: ServerBehind, inPlace: () => Promise<MadeHere | null>) => Promise<unknown>
    clock: Clock
  },
): BotClicks {
  const nothing = () => ({
    waiting: undefined as { readonly place: PlaceKey; readonly click: Click } | undefined,
    /** Sessions at My Cloud that are being opened. */
    opening: 0,
    /** When a session was ready at a server on which the page then makes a bot. */
    making: new Map<ServerKey, number>(),
  })
  /** Belongs to the lists of one account, Cloud and workspace, and goes with them. */
  let held = nothing()

  function start(place: PlaceKey, { go, ...to }: Click): true {
    const mine = held
    const waiting: Click = {
      ...to,
      go: () => afterAnswer(go),
      over() {
        mine.waiting = undefined
        changed()
      },
    }
    click.start(waiting).catch(() => {})
    held.waiting = { place, click: waiting }
    changed()
    return true
  }

  const goHome = (home: BotHome, then: Pick<Click, 'message' | 'takeBack' | 'waitMs'>) =>
    start(home, { ...then, isThere: (url) => placeAt(url) === home, go: () => openPlace(home) })

  /** Without a bot, the server alone: its page may ask for a sign-in. */
  function openAtServer(botId: string, key: ServerKey): boolean {
    const server = servers.place(key)
    if (!server) return false
    const { id, origin } = server
    const go = () => openServer(id)
    if (!botId) {
      afterAnswer(go).catch(() => {})
      return true
    }
    const bot = servers.row(key, botId)
    return bot !== null && start(key, { isThere: (url) => normalizeOrigin(url) === origin, go, message: openBot(bot) })
  }

  async function opensAtCloud(botId: string, fresh: boolean): Promise<boolean> {
    if (!active() || !list('cloud')?.bots.some(({ id }) => id === botId)) return false
    const mine = held
    const count = (change: 1 | -1) => {
      mine.opening += change
      changed()
    }
    count(1)
    const { ok } = await sessions.ensure({ fresh }).catch(() => NOT_OPEN)
    if (mine !== held) return false
    count(-1)
    return ok && active()
  }

  async function opensAtServer(key: string, botId: string, fresh: boolean): Promise<boolean> {
    if (!isServerKey(key) || !servers.place(key)) return false
    const isListed = () => servers.place(key) !== null && servers.row(key, botId) !== null
    if (!isListed()) await lookForNewBot(key)
    if (!isListed()) return false
    const { ok } = await sessions.ensure({ fresh, place: key }).catch(() => NOT_OPEN)
    return ok && isListed()
  }

  /** A bot that the page has just made is listed after one more look. */
  async function lookForNewBot(key: ServerKey) {
    const since = held.making.get(key)
    if (since === undefined || clock.now() - since > MAKING_MS) return
    held.making.delete(key)
    await servers.again(key).catch(() => {})
  }

  /** Lets this computer's page make a bot on a server by itself. */
  async function readyToMake(key: ServerKey): Promise<{ readonly place: ServerKey } | null> {
    const mine = held
    const isReady = () => mine === held && servers.place(key)?.state === 'ready'
    if (!isReady()) return null
    const { ok } = await sessions.ensure({ place: key }).catch(() => NOT_OPEN)
    if (!ok || !isReady()) return null
    held.making.set(key, clock.now())
    return { place: key }
  }

  return {
    waiting: () => held.waiting !== undefined,
    opensCloud: () => held.waiting?.place === 'cloud' || held.opening > 0,
    drop() {
      if (held.waiting) click.cancel(held.waiting.click)
      held = nothing()
    },

    open(asking, botId, place) {
      if (place) return asking === 'computer' && openAtServer(botId, place)
      const home = otherHome(asking)
      const bot = active() && list(home)?.bots.find(({ id }) => id === botId)
      return bot ? goHome(home, { message: openBot(bot), waitMs: OPEN_WAIT_MS }) : false
    },

    async openInPlace(asking, botId, { fresh, place = 'cloud' }) {
      if (asking !== 'computer') return NOT_OPEN
      return { ok: await (place === 'cloud' ? opensAtCloud(botId, fresh) : opensAtServer(place, botId, fresh)) }
    },

    async newBotChoice(asking) {
      if (!active()) return null
      const home = otherHome(asking)
      await withAis(home)
      return active() ? { home, state: stateOf(home), ais: list(home)?.ais ?? null } : null
    },

    newBot(asking, place) {
      if (!place) {
        const home = otherHome(asking)
        // One that wasn't read yet may well hear it.
        if (!active() || list(home)?.newBot === false) return false
        return goHome(home, { message: NEW_BOT, takeBack: FORGET_NEW_BOT })
      }
      const server = asking === 'computer' ? servers.place(place) : null
      if (server?.state !== 'ready') return false
      return newBotThere(server, () => readyToMake(place))
    },

    async newBotInPlace(asking, entryId) {
      const server = asking === 'computer' && servers.places()?.find(({ key }) => servers.place(key)?.id === entryId)
      return server ? readyToMake(server.key) : null
    },

    newBotHeard: click.heard,
  }
}

/** The page has its answer first: opening another place replaces it. */
const afterAnswer = <Result>(run: () => Promise<Result>): Promise<Result> =>
  new Promise((resolve) => setImmediate(resolve)).then(run)
