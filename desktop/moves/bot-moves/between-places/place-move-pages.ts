import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { type Clock, realClock } from '../../../ground/clock.ts'
import { cleaner, fittingItems } from '../../../ground/forms.ts'
import type { Fetch } from '../../../ground/requests.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import {
  isServerKey,
  type OwnServers,
  type PlaceKey,
  type ServerKey,
} from '../../../places/places-together/listed-bots.ts'
import { AIS_ROUTE, readyAis } from '../../../places/places-together/ready-ais.ts'
import { isAble, whoAnswers } from '../../../places/places-together/who-answers.ts'
import type { HomeHere } from '../../one-home/needs.ts'
import { shownFolder } from '../../one-home/what-it-lends.ts'
import { readCloudBots } from '../cloud-bots.ts'
import { ID } from '../move-record.ts'
import type { MovePlace } from './move-place.ts'
import type { PersonsPlaces } from './persons-places.ts'
import type { PlaceMoves } from './place-moves.ts'
import { MoveRefused, type RefusalCode } from './refusals.ts'

/** The switch and each server are asked again after this long at the earliest. */
const KNOWN_MS = 60_000
const ASK_MS = 10_000
const BOTS = '/api/bots?messages=0'

const switchForm = cleaner(
  v.object({ features: v.fallback(v.object({ moveBetweenPlaces: v.unknown() }), { moveBetweenPlaces: false }) }),
)
const folderForm = cleaner(v.object({ facts: v.object({ folder: v.string() }) }))
const instance = v.object({
  instanceId: v.optional(v.string()),
  id: v.optional(v.string()),
  displayName: v.string(),
  driverKind: v.fallback(v.string(), ''),
})
const instances = cleaner(v.object({ instances: fittingItems(instance) }))
const webhooks = cleaner(
  v.object({ webhooks: fittingItems(v.object({ botId: v.string(), enabled: v.literal(true) })) }),
)

type Bot = ReturnType<typeof readCloudBots>[number]
/** Whether a server takes a single bot, and what keeps it from that. */
type Takes = 'ready' | 'update' | 'shared' | 'offline'
const WHY_NOT: Readonly<
  Record<Exclude<Takes, 'ready' | 'offline'>, { readonly to: RefusalCode; readonly from: RefusalCode }>
> = {
  update: { to: 'update', from: 'update' },
  shared: { to: 'shared', from: 'sharedThere' },
}

/** Where this computer's own line says that a bot lives. Nothing for one that is here, on its way or in a team. */
function livesOn({ movedTo }: Pick<Bot, 'movedTo'>): 'cloud' | ServerKey | undefined {
  if (movedTo?.state !== 'moved' || movedTo.back) return undefined
  const { id = '' } = movedTo.team ?? {}
  const key = id.replace(/^place-/, '')
  return id === 'my-cloud' ? 'cloud' : id !== key && isServerKey(key) ? key : undefined
}

/** What a page says before a bot moves: the AI that the other place lacks. One that didn't answer lacks nothing. */
function missingAi({ modelSelection }: Pick<Bot, 'modelSelection'>, here: unknown, there: unknown) {
  const all = instances(here)?.instances ?? []
  const mine = all.find(({ instanceId, id }) => (instanceId ?? id) === modelSelection?.instanceId)
  if (!mine || there === undefined || readyAis(there).some(({ kind }) => kind === mine.driverKind)) return null
  return { name: mine.displayName.slice(0, 60), kind: mine.driverKind.slice(0, 40) }
}

/** What this computer's page asks about bots that move between places, and has them do. */
export function createPlaceMovePages({
  moves,
  places,
  own,
  local,
  blocked,
  openSaved,
  homeFolder,
  fetch,
  clock = realClock,
  t,
}: {
  readonly moves: PlaceMoves
  readonly places: PersonsPlaces
  readonly own: Pick<OwnServers, 'places' | 'place' | 'look'>
  readonly local: Pick<HomeHere, 'call'>
  readonly blocked: () => boolean
  readonly openSaved: (id: string) => unknown
  readonly homeFolder: string
  /** Without the window's cookies. */
  readonly fetch: Fetch
  readonly clock?: Clock
  readonly t: NativeText
}) {
  const offer = { on: false, askedAt: Number.NEGATIVE_INFINITY }
  const words = new Map<string, { readonly takes: Promise<Takes>; readonly at: number }>()

  /** Nothing unless this computer's server answers well. */
  async function here(route: string): Promise<unknown> {
    const { ok, body } = await local.call('GET', route, undefined, { timeoutMs: ASK_MS })
    return ok ? body : undefined
  }
  const perhaps = (asked: Promise<unknown>) => asked.catch(() => undefined)

  /** A server that is starting leaves the switch as it was. */
  async function isOn(): Promise<boolean> {
    if (clock.now() - offer.askedAt < KNOWN_MS) return offer.on
    offer.askedAt = clock.now()
    const said = switchForm(await perhaps(here('/api/config')))
    if (said) offer.on = said.features.moveBetweenPlaces === true
    return offer.on
  }

  const rowOf = async (botId: string) =>
    ID.test(botId) ? readCloudBots(await here(BOTS)).find(({ id }) => id === botId) : undefined

  function takesBots(key: string): Promise<Takes> {
    const known = words.get(key)
    if (known && clock.now() - known.at < KNOWN_MS) return known.takes
    const takes = askWhetherItTakes(key).catch((error): Takes => (error.code === 'not_own' ? 'shared' : 'offline'))
    words.set(key, { takes, at: clock.now() })
    return takes
  }

  async function askWhetherItTakes(key: string): Promise<Takes> {
    const behind = own.place(key)
    const there = isServerKey(key) ? places.place(key) : undefined
    if (!behind?.reachable() || !there) return 'offline'
    const server = await whoAnswers(behind.origin, { fetch, clock })
    if (server?.environmentId !== behind.environmentId) return 'offline'
    if (isAble(server, 'botMove')) return 'ready'
    // About a bot that it can't have: one that knows single bots says first that others can sign in there.
    const me = places.place('computer')
    const team = { id: me?.id ?? 'computer-this', name: me?.name ?? t('place.local') }
    const asked = { v: 1, state: 'place-returning', team }
    const { status, body } = await (await there.open()).call('POST', `/api/bot-moves/${randomUUID()}`, asked)
    return status === 409 && Object(body).shared === true ? 'shared' : 'update'
  }

  async function state() {
    if (!(await isOn())) return OFF
    const me = await places.ready('computer')
    const common = { on: true, moves: moves.views(), ...(me && { here: { name: me.name } }) }
    if (blocked()) return { ...common, places: [], sources: [] }
    own.look()
    const servers = (own.places() ?? []).filter(({ off, kind }) => !off && kind === 'own-server')
    const targets = await Promise.all(
      servers.map(async ({ key, name, state }) => ({
        ...{ key, name },
        state: state === 'ready' ? await takesBots(key) : ('offline' as const),
      })),
    )
    // Never asked for this: each sign-in there costs a code.
    const cloud = { key: 'cloud', name: t('cloudSetup.myCloud'), state: 'ready' as const }
    return { ...common, places: targets, sources: places.hasCloud() ? [...targets, cloud] : targets }
  }

  /** What the person should know before a bot goes to a server. */
  async function factsThere(row: Bot, key: ServerKey) {
    const to = places.place(key)
    if (!to) return null
    const [mine, folder, theirs] = await Promise.all([
      perhaps(here(AIS_ROUTE)),
      perhaps(here(`/api/cloud-send/changes?bots=${encodeURIComponent(row.id)}`)),
      perhaps(ask(to, AIS_ROUTE)),
    ])
    const worksIn = folderForm(folder)?.facts.folder
    return {
      bot: { id: row.id, name: row.name },
      ai: missingAi(row, mine, theirs),
      folder: worksIn ? shownFolder(worksIn, homeFolder) : null,
      to: { key, name: to.name },
    }
  }

  /** The same for one that comes back, as the place tells it where the bot is. */
  async function factsBack(row: Bot) {
    const key = livesOn(row)
    const [me, from] = [await places.ready('computer'), key && (await places.ready(key))]
    if (!me || !from) return null
    const [listed, theirs, hooks, mine] = await Promise.all([
      ask(from, BOTS),
      ask(from, AIS_ROUTE),
      ask(from, '/api/webhooks'),
      perhaps(here(AIS_ROUTE)),
    ])
    const bot = readCloudBots(listed).find(({ id }) => id === row.id)
    return (
      bot && {
        bot: { id: bot.id, name: bot.name },
        ai: missingAi(bot, theirs, mine),
        folder: null,
        to: { key: 'computer', name: me.name },
        from: { key: from.key, name: from.name },
        webhooks: (webhooks(hooks)?.webhooks ?? []).filter(({ botId }) => botId === bot.id).length,
      }
    )
  }
  async function ask(place: MovePlace, route: string): Promise<unknown> {
    const { ok, body } = await (await place.open()).call('GET', route, undefined, { timeoutMs: ASK_MS })
    return ok ? body : undefined
  }

  async function start(botId: string, key: string) {
    if (!(await isOn())) throw new Error(t('native.placeMove.off'))
    if (blocked()) throw new Error(t('native.home.alreadyMoving'))
    const me = await places.ready('computer')
    const row = await rowOf(botId)
    const from = key === 'computer' ? row && livesOn(row) : 'computer'
    const to = isPlaceKey(key) && key !== 'cloud' ? await places.ready(key) : undefined
    if (!row && key !== 'computer')
      throw new MoveRefused('gone', { bot: '', place: to?.name ?? '', from: me?.name ?? '' }, t)
    if (!row || !from || !to || !me) throw new Error(t('native.placeMove.notAPlace'))

    const comes = key === 'computer'
    const far = comes ? from : to.key
    const farName = comes ? (row.movedTo?.team?.name ?? '') : to.name
    const named = { bot: row.name, place: farName, from: comes ? farName : me.name }
    if (!comes && row.defaultBot) throw new MoveRefused('default', named, t)
    if (!comes && row.chiefOfStaff) throw new MoveRefused('chief', named, t)
    const takes = far === 'cloud' ? ((await places.ready(far)) ? 'ready' : 'offline') : await takesBots(far)
    if (takes === 'offline') throw new Error(t('native.placeMove.unreachable', named))
    if (takes !== 'ready') throw new MoveRefused(WHY_NOT[takes][comes ? 'from' : 'to'], named, t)
    void moves.start({ id: row.id, name: row.name }, { to: to.key, from })
    return { started: true }
  }

  const text = (given: unknown) => String(given ?? '')
  return {
    /** Any page may ask, and none but this computer's hears anything. */
    'place-move:state': () => state().catch(() => OFF),
    async 'place-move:facts'(bot?: unknown, place?: unknown) {
      const key = text(place)
      const row = (await isOn()) ? await rowOf(text(bot)) : undefined
      if (!row) return null
      if (key === 'computer') return (await factsBack(row).catch(() => null)) ?? null
      return isServerKey(key) ? factsThere(row, key) : null
    },
    'place-move:start': (bot?: unknown, place?: unknown) => start(text(bot), text(place)),
    'place-move:cancel': (bot?: unknown) => ({ cancelled: moves.cancel(text(bot)), moves: moves.views() }),
    'place-move:retry'() {
      void moves.retry()
      return { moves: moves.views() }
    },
    'place-move:seen'(bot?: unknown) {
      moves.seen(text(bot))
      return { moves: moves.views() }
    },
    'place-move:open'(place?: unknown) {
      const found = own.place(text(place))
      if (found) openSaved(found.id)
      return { opened: found !== null }
    },
  }
}

const OFF = { on: false, places: [], moves: [] } as const
const isPlaceKey = (key: string): key is PlaceKey => key === 'computer' || key === 'cloud' || isServerKey(key)
