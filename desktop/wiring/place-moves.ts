import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Sender } from '../../platform/hub.ts'
import { reasonOf } from '../ground/steps.ts'
import type { PlaceMoves } from '../moves/bot-moves/between-places/place-moves.ts'
import type { BotMove } from '../moves/bot-moves/move-record.ts'
import type { PlacesTogether } from '../places/places-together/places-together.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wirePlaces } from './places.ts'
import type { wireSenders } from './senders.ts'

/** A quit waits so long for My Cloud to sign a move out. */
const SIGN_OUT_MS = 2_500
const CHANNELS = ['state', 'facts', 'start', 'cancel', 'retry', 'seen', 'open'] as const
const JOURNAL = 'place-moves.json'

export interface PlaceMovesNeeds extends Ground {
  readonly localServer: ReturnType<typeof wireLocalServer>
  readonly mainWindow: ReturnType<typeof wireMainWindow>
  readonly senders: ReturnType<typeof wireSenders>
  readonly account: Account
  readonly placeSwitch: Pick<ReturnType<typeof wirePlaces>, 'clean' | 'clicks' | 'ways'>
  readonly together: Pick<PlacesTogether, 'ownServers'>
  /** A bot that lived on My Cloud lives here again. */
  readonly backFromCloud: (botId: string) => unknown
}

/** Single bots on their way between this computer and the person's other places. */
export function wirePlaceMoves({
  shell,
  places,
  cookieRequests,
  localServer,
  mainWindow,
  senders,
  account,
  placeSwitch,
  together,
  backFromCloud,
  t,
  log,
}: PlaceMovesNeeds) {
  const { hub, life, profiles } = shell
  const path = (name: string) => join(life.folder('data'), name)

  async function open() {
    const [
      { createPersonsPlaces },
      { createPlaceMoves },
      { createPlaceMovePages },
      { createHomeHere },
      { createThisComputer },
      { oneHomeCloud },
      { moveFile },
      { createSendRecords },
      { createKeptSession },
      { openOwnerSession },
      { openMoveTable },
    ] = await Promise.all([
      import('../moves/bot-moves/between-places/persons-places.ts'),
      import('../moves/bot-moves/between-places/place-moves.ts'),
      import('../moves/bot-moves/between-places/place-move-pages.ts'),
      import('../moves/one-home/home-here.ts'),
      import('../moves/one-home/this-computer.ts'),
      import('../moves/one-home/one-home-cloud.ts'),
      import('../moves/one-home/move-file.ts'),
      import('../moves/cloud-send/send-records.ts'),
      import('../moves/cloud-sessions/kept-session.ts'),
      import('../moves/cloud-sessions/owner-session.ts'),
      import('./move-table.ts'),
    ])
    const { fetch } = profiles.get()
    const { clean, clicks, ways } = placeSwitch
    const own = together.ownServers
    const table = openMoveTable({ shell, log })
    const blocked = () => table.waitsFor('place') !== undefined
    const request = clean.realCopy(localServer.request)
    const local = createHomeHere({ request, holding: clean.holding })
    const session = createKeptSession({
      open: (target) => openOwnerSession(target, { fetch, label: 'Move to this computer', background: false }),
    })
    const ends = createPersonsPlaces({
      request,
      local,
      installation: createThisComputer({ local }).installation,
      own,
      myCloud() {
        const client = account.client()
        const { origin, ready, ended } = oneHomeCloud(client?.state()) ?? {}
        return client && origin && ready && !ended ? { origin, grant: () => client.pairHome() } : undefined
      },
      session: session.user(),
      fetch,
      cookieFetch: cookieRequests.fetch,
      log,
      t,
    })
    const moves = createPlaceMoves({
      place: ends.place,
      removed: ({ key, savedAs }) =>
        savedAs !== undefined &&
        places.isWhole() &&
        !places.current().environments.some(({ id }) => id === savedAs) &&
        !own.knows(key),
      blocked,
      elsewhere: (bot) => table.elsewhere('place', bot),
      journal: moveFile({ path: path(JOURNAL), log }),
      // Named by both identities and never by an address, which other servers may have later.
      records: (from, to) => createSendRecords({ path: path(`place-move-${from}-${to}.json`.toLowerCase()), log }),
      arrived: (bot, from) => from === 'cloud' && backFromCloud(bot),
      onChange() {
        if (!moves.moving().some(({ from }) => from.key === 'cloud')) void ends.letGoOfCloud()
        const page = mainWindow.current()?.page
        if (URL.parse(page?.url() ?? '')?.origin === mainWindow.localOrigin()) page?.send('place-move:changed')
      },
      log,
      t,
    })
    const pages = createPlaceMovePages({
      ...{ moves, places: ends, own, local, blocked, fetch, t },
      openSaved: (id) => void clicks.ask(id, (stale) => ways.place(id, stale)),
      homeFolder: life.folder('home'),
    })
    loaded = { moves, end: session.end }
    return { moves, pages }
  }

  let loaded: { readonly moves: PlaceMoves; end(): Promise<void> } | undefined
  let opening: ReturnType<typeof open> | undefined
  /** The launch doesn't wait for all this to load: it comes when it is first needed. */
  const opened = () => {
    opening ??= open()
    return opening
  }

  /** Nothing loads for moves that are over and have been told of. */
  async function goOn() {
    if (!opening) {
      const [{ moveFile }, { readMoves }] = await Promise.all([
        import('../moves/one-home/move-file.ts'),
        import('../moves/bot-moves/move-record.ts'),
      ])
      const moves = readMoves(moveFile({ path: path(JOURNAL), log }).read())
      const isTold = ({ to, reported }: BotMove) => reported === true || Object(to).key !== 'computer'
      if (moves.every((move) => move.phase === 'done' && isTold(move))) return
    }
    const { moves } = await opened()
    await moves.kick()
  }

  for (const verb of CHANNELS) {
    const channel = `place-move:${verb}` as const
    hub.answer(channel, async (from: Sender, ...given) => {
      const isHere = senders.cloudPageAsking(from) === 'local'
      if (!isHere && verb === 'state') return { on: false, places: [], moves: [] }
      if (!isHere) throw new Error(`${channel} is only available on this computer's page`)
      const { pages } = await opened()
      return pages[channel](...given)
    })
  }

  return {
    /** A bot is on its way, for which the app needs the account that is signed in. */
    underWay: () => loaded !== undefined && loaded.moves.travellers().length > 0,
    /** Something may have changed for a move: the places, the sign-in, or where all bots go. */
    look() {
      if (opening || existsSync(path(JOURNAL))) goOn().catch((error) => log(`place move: ${reasonOf(error)}`))
    },
    stop: {
      name: 'bots between places',
      async run() {
        loaded?.moves.close()
        await loaded?.end()
      },
      limitMs: SIGN_OUT_MS,
    },
  }
}
