import type { CloudTarget } from '../../cloud/sessions/owner-session.ts'
import { createPersonsPlaces } from '../../moves/bot-moves/between-places/persons-places.ts'
import type { PlaceMove } from '../../moves/bot-moves/between-places/place-move.ts'
import { createPlaceMovePages } from '../../moves/bot-moves/between-places/place-move-pages.ts'
import { createPlaceMoves, type SharedBots } from '../../moves/bot-moves/between-places/place-moves.ts'
import { freeCopy } from '../../moves/bot-moves/shared-bot.ts'
import { createSendRecords } from '../../moves/cloud-send/send-records.ts'
import { createHomeHere } from '../../moves/one-home/home-here.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import { oneHomeCloud } from '../../moves/one-home/one-home-cloud.ts'
import { createThisComputer } from '../../moves/one-home/this-computer.ts'
import { isServerKey } from '../../places/places-together/listed-bots.ts'
import type { PlacesTogether } from '../../places/places-together/places-together.ts'
import { whoAnswers } from '../../places/places-together/who-answers.ts'
import type { Everywhere } from '../everywhere.ts'
import { openMoveTable } from './move-table.ts'

export interface PlaceMovesNeeds extends Everywhere {
  readonly ownServers: () => PlacesTogether['ownServers']
  /** Whether this computer shares its bots with My Cloud, and whether it ever did with any account's. */
  readonly shared: () => Promise<SharedBots & { hasShared(): boolean; isGone(move: object): Promise<boolean> }>
  /** A bot that lived on My Cloud lives here again. */
  readonly backFromCloud: (move: Pick<PlaceMove, 'bot'>) => unknown
}

/** Makes all that takes single bots from place to place, once it is first needed. */
export function openPlaceMoves({
  shell,
  path,
  places,
  cookieRequests,
  knownServers,
  localServer,
  mainWindow,
  account,
  switching,
  ownServers,
  shared,
  backFromCloud,
  t,
  log,
}: PlaceMovesNeeds) {
  const { life } = shell
  const { plainFetch: fetch } = knownServers
  const { clean, clicks, ways } = switching
  const own = ownServers()
  const table = openMoveTable({ path, log })
  const blocked = () => table.waitsFor('place') !== undefined
  const request = clean.realCopy(localServer.request)
  const local = createHomeHere({ request, holding: clean.holding })
  const sessionAt = (cloud: CloudTarget) => account.sessions.at(cloud, 'home')
  function myCloud() {
    const { verified, ready, ended } = oneHomeCloud(account.client()?.state()) ?? {}
    return verified && ready && !ended ? account.sessions.myCloud() : undefined
  }
  /** For the copies of bots that leave this computer, or come back. */
  async function withCopies() {
    const { isAnothers, isSharing } = await shared()
    if (isAnothers()) throw new Error('The copy is on the Cloud of another account.')
    const target = myCloud()
    if (target) return sessionAt(target)
    if (isSharing()) throw new Error('My Cloud did not answer.')
    return undefined
  }
  /** Clouds without a copy of a bot that came home. Asked again and again, they would never sleep. */
  const lacking = new Set<string>()
  async function freeCopies({ bot, from, startedAt }: Pick<PlaceMove, 'bot' | 'from' | 'startedAt'>) {
    const copyAt = (origin: string | undefined) => `${bot.id} ${startedAt} ${origin}`
    if (!lacking.has(copyAt(myCloud()?.origin))) {
      const side = await withCopies()
      if (await freeCopy(side, bot, from)) return
      lacking.add(copyAt(side?.origin))
    }
    // It hears once that account is in use again. Until then its line must not take the bot away from here.
    if ((await shared()).hasShared()) throw new Error('the copy is on the Cloud of another account')
  }
  const ends = createPersonsPlaces({
    request,
    local,
    installation: createThisComputer({ local }).installation,
    own,
    myCloud,
    sessionAt,
    fetch,
    cookieFetch: cookieRequests.fetch,
    log,
    t,
  })
  const moves = createPlaceMoves({
    place: ends.place,
    wentTo: ends.wentTo,
    removed: ({ key, savedAs }) =>
      savedAs !== undefined &&
      places.isWhole() &&
      !places.current().environments.some(({ id }) => id === savedAs) &&
      !own.knows(key),
    async goesOn({ environmentId, origin }) {
      const server = origin ? await whoAnswers(origin, { fetch: knownServers.plainFetch }) : undefined
      return server?.environmentId === environmentId
    },
    whose() {
      const { account: id, origin, id: cloud } = oneHomeCloud(account.client()?.state()) ?? {}
      return id && origin ? { account: id, cloud: { origin, id: cloud } } : undefined
    },
    isGone: async (move) => (await shared()).isGone(move),
    blocked,
    elsewhere: (bot) => table.elsewhere('place', bot),
    shared: async () => ({ ...(await shared()), myCloud: withCopies }),
    journal: moveFile({ path: path('place-moves.json'), log }),
    // Named by both identities and never by an address, which other servers may have later.
    records: (from, to) => createSendRecords({ path: path(`place-move-${from}-${to}.json`.toLowerCase()), log }),
    async arrived(move) {
      const { from, to } = move
      // The list of its bots would be a minute old.
      for (const { key } of [from, to]) if (isServerKey(key)) void own.again(key).catch(() => {})
      if (from.key === 'cloud') await backFromCloud(move)
      else if (to.key === 'computer') await freeCopies(move)
    },
    onChange() {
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
  /** By its own word of now; false while it says nothing. */
  async function livesAt(server: string, bot: string): Promise<boolean> {
    const key = server.slice('place-'.length)
    if (!isServerKey(key)) return false
    try {
      const there = await ends.place(key)?.open()
      const answer = await there?.call('GET', `/api/bot-moves/${bot}`)
      return answer?.ok === true && !Object(answer.body).movedTo
    } catch {
      return false
    }
  }
  return { moves, pages, livesAt }
}
