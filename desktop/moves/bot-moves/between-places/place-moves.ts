import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { type Clock, realClock } from '../../../ground/clock.ts'
import type { JsonFile } from '../../../ground/json-file.ts'
import type { Log } from '../../../ground/log.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import type { PlaceKey } from '../../../places/places-together/listed-bots.ts'
import type { SendRecords } from '../../cloud-send/send-records.ts'
import type { Progress } from '../../cloud-send/snapshot.ts'
import { createMoveEngine, type MoveEngineNeeds, type Verdict } from '../move-engine.ts'
import { type BotMove, ID, readMoves } from '../move-record.ts'
import { goOn } from '../move-table.ts'
import { copyAt, leavesBoth, type Sharing, sharedCopy } from '../shared-bot.ts'
import { createLostMoves, type WhoseCloud } from '../whose-cloud.ts'
import { betweenPlaces } from './between-places.ts'
import { followCopy } from './follow-copy.ts'
import { createGate, type Gate } from './gate.ts'
import { type MovePlace, unreachable } from './move-place.ts'
import { comesHere, type FarEnd, farEnd, isDecided, type PlaceMove, readPlaceMove } from './place-move.ts'
import { type PlaceMoveView, viewOf } from './place-move-view.ts'
import { MoveRefused } from './refusals.ts'

/** How often a place is looked for that can't be named yet. */
const PLACE_WAIT_MS = 15_000
/** All of the person's bots may begin to go another way. A move that waits for its next try hears of it so soon. */
const WATCH_MS = 15_000

/** This computer's bots, as far as My Cloud has them, too. */
export interface SharedBots extends Sharing {
  /** Another account's My Cloud has them, too, and that account waits on this computer. */
  isAnothers(): boolean
  /** The My Clouds that may have them, too, and go their own way with them. */
  apart(): readonly string[]
  /** What was made for a bot on My Cloud alone, and what it wrote there, comes to this computer. */
  bringMade(botId: string): Promise<void>
}

export interface PlaceMovesNeeds extends Pick<MoveEngineNeeds, 'elsewhere'> {
  /** Nothing while a place can't be named, or hasn't proved to be the person's in this run of the app. */
  readonly place: (key: PlaceKey) => MovePlace | undefined
  /** The server that a bot has gone to, also while the account in use can't send any there. */
  readonly wentTo: (to: PlaceMove['to']) => MovePlace | undefined
  /** The person took it off this app: it takes and gives no bot. */
  readonly removed: (far: FarEnd) => boolean
  /** Whether such a server still runs. */
  readonly goesOn?: (to: PlaceMove['to']) => Promise<boolean>
  /** My Cloud, and whose it is. */
  readonly whose?: () => WhoseCloud | undefined
  /** The Cloud that a bot comes from is gone for good. */
  readonly isGone?: (move: object) => Promise<boolean>
  /** All bots are on their way to one home, or there: none goes alone until its switch is over. */
  readonly blocked: () => boolean
  /** This computer shares its bots with My Cloud, which is signed in there as the person; nothing while there is none. */
  readonly shared?: () => Promise<SharedBots & { myCloud(): Promise<Pick<OwnerSession, 'call'> | undefined> }>
  readonly journal: JsonFile
  readonly records: (from: string, to: string) => SendRecords
  /** A bot lives at its new place for good. Told until it is taken. */
  readonly arrived: (move: Pick<PlaceMove, 'bot' | 'from' | 'to' | 'startedAt'>) => unknown
  readonly onChange: () => unknown
  readonly now?: () => number
  readonly clock?: Clock
  readonly log: Log
  readonly t: NativeText
}

/** Moves single bots between this computer and the person's other places. */
export function createPlaceMoves(needs: PlaceMovesNeeds) {
  const {
    place,
    wentTo,
    removed,
    goesOn = async () => false,
    whose = () => undefined,
    isGone = async () => false,
    blocked,
    journal,
    records,
    arrived,
    onChange,
    now = Date.now,
    clock = realClock,
    log,
    t,
  } = needs
  const gates = new Map<string, Gate>()
  const progress = new Map<string, Progress>()
  const telling = new Set<string>()

  const engine = createMoveEngine({
    // One that doesn't say where it goes would hold up all others.
    journal: { ...journal, read: () => ({ moves: readMoves(journal.read()).filter(readPlaceMove) }) },
    called: 'place move',
    sides: sidesOf,
    verdict,
    cancelled: isCalledOff,
    ...(needs.elsewhere && { elsewhere: needs.elsewhere }),
    // Each bot has a line of its own, until the person closes it.
    beside: (moves) => moves.filter(({ phase, told }) => phase !== 'done' || !told),
    onChange() {
      watch()
      tellArrivals()
      onChange()
    },
    now,
    clock,
    log,
  })
  const lost = createLostMoves(engine.moves, isGone)
  const isFarGone = (move: PlaceMove) => removed(farEnd(move)) || lost.has(move)
  const all = () => engine.moves().flatMap((move) => readPlaceMove(move) ?? [])
  const find = (botId: string) => all().find(({ bot }) => bot.id === botId)

  function sidesOf(engineMove: BotMove) {
    const move = engineMove as PlaceMove
    const { id } = move.bot
    const read = () => find(id)
    const gate = createGate({ clock, cancelled: () => isCalledOff(read()) })
    gates.set(id, gate)
    const { shared } = needs
    const sides = betweenPlaces(move, {
      ...{ place, records, read, gate, clock, now, log, t },
      isGone: () => isFarGone(move),
      isAnothers: async () => (await shared?.())?.isAnothers() === true,
      note: (fields) => void engine.note(id, () => fields),
      decide: () => engine.note(id, (now) => (isCalledOff(now) ? undefined : { switching: true })) !== undefined,
      onSent({ running }) {
        const [before, next] = [progress.get(id), running?.progress]
        if (before?.done === next?.done && before?.total === next?.total) return
        if (next) progress.set(id, next)
        else progress.delete(id)
        onChange()
      },
    })
    if (!shared || comesHere(move)) return sides
    const onMyCloud = sharedCopy(move, async () => (await shared()).myCloud(), shared, { lapses: true })
    const letGo = () =>
      onMyCloud.letGo().catch((error) => log(`place move: My Cloud lets go of ${id} by itself (${reasonOf(error)})`))
    const both = leavesBoth({ here: sides, onMyCloud: { ...onMyCloud, letGo } }, shared)
    const bringMade = async () => (await shared()).bringMade(id)
    return {
      ...sides,
      ...both,
      async carry(how: { readonly final: boolean }) {
        if (!how.final) await bringMade()
        return sides.carry(how)
      },
      async hold() {
        const answer = await both.hold()
        if ('busy' in answer) return answer
        // Made there since the first copy: it is switched on here once the bot is let go of, and the move begins anew.
        await bringMade()
        const { apart } = await shared()
        engine.note(id, () => ({ absent: apart() }))
        return answer
      },
    }
  }

  /**
   * By the person's own word, or since all of their bots go another way. From the switch on, nothing counts any more. A
   * Cloud that is gone gives back its bots by itself, but one that has come whole is better off as it came.
   */
  function isCalledOff(move: BotMove | undefined) {
    if (!move || move.switching || move.teamDone) return false
    return move.cancelled === true || blocked() || (lost.has(move) && move.phase !== 'switch')
  }

  /** Whether all places answer to their names that the rest of a move needs. */
  function isInReach(move: PlaceMove) {
    const needsFar = !(comesHere(move) && move.teamDone)
    return place('computer') !== undefined && (!needsFar || place(farEnd(move).key) !== undefined)
  }

  function verdict(engineMove: BotMove): Verdict {
    const move = engineMove as PlaceMove
    if (isCalledOff(move) || isInReach(move)) return 'go'
    if (!place('computer') || !isFarGone(move)) return { wait: PLACE_WAIT_MS }
    return move.phase === 'switch' ? 'go' : { stop: t('native.placeMove.notAPlace') }
  }

  let closed = false
  let unwatch: (() => void) | undefined
  function stopWatching() {
    closed = true
    unwatch?.()
  }
  function watch() {
    if (closed || unwatch || all().every(({ phase }) => phase === 'done')) return
    unwatch = clock.after(WATCH_MS, () => {
      unwatch = undefined
      try {
        if (all().some(isCalledOff)) void engine.kick()
        else watch()
      } catch (error) {
        // The next change of a move looks again.
        log(`place move: ${reasonOf(error)}`)
      }
    })
  }

  /** Once for each move, and again until it was taken. */
  function tellArrivals() {
    for (const move of all()) {
      const { bot, phase, reported } = move
      if (phase !== 'done' || reported || telling.has(bot.id)) continue
      telling.add(bot.id)
      void tellArrival(move)
    }
  }
  async function tellArrival(move: PlaceMove) {
    const botId = move.bot.id
    try {
      if (!(await followCopies(move))) return
      await arrived(move)
      engine.note(botId, ({ phase }) => (phase === 'done' ? { reported: true } : undefined))
    } catch (error) {
      log(`place move: that ${botId} arrived is told again later (${error})`)
    } finally {
      telling.delete(botId)
    }
  }

  /** Each once its account is in use. Answers whether all have. */
  async function followCopies(move: PlaceMove): Promise<boolean> {
    const { absent = [] } = move
    const mine = whose()?.cloud.origin
    const left = absent.filter((origin) => origin !== mine)
    if (left.length < absent.length) {
      const [cloud, server] = [place('cloud'), wentTo(move.to)]
      if (!server && removed(farEnd(move))) await leaveCopy(move, cloud)
      else await followCopy(move, { cloud, server, records, clock, now, log, t })
      engine.note(move.bot.id, () => ({ absent: left }))
    }
    return !left.length
  }

  /**
   * The person took the server off this app, so that nothing goes there any more. While it runs, the bot lives there, and
   * the copy keeps what it has since. A server that is gone leaves the person that copy.
   */
  async function leaveCopy(move: PlaceMove, cloud: MovePlace | undefined) {
    if (!cloud || !(await goesOn(move.to))) throw unreachable('No answer.')
    await copyAt(await cloud.open(), move).leaveLine()
  }

  /** Why a bot can't begin another move now. */
  function whyNot(bot: BotMove['bot'], to: MovePlace, from: MovePlace) {
    const words = { bot: bot.name, place: to.name, from: from.name }
    const known = find(bot.id)
    if (known?.cancelled && !isDecided(known)) {
      const text = comesHere(known) ? 'native.placeMove.cancellingHere' : 'native.placeMove.cancelling'
      return Object.assign(new Error(t(text, { bot: bot.name, place: known.team.name })), { code: 'cancelling' })
    }
    const isUnderWay = known && known.phase !== 'done' && !known.stopped
    const isSame = known?.to.key === to.key && known.from.key === from.key
    if (isUnderWay && !isSame)
      return comesHere(known)
        ? new MoveRefused('elsewhereHere', { bot: bot.name }, t)
        : new MoveRefused('elsewhere', { ...words, other: known.team.name }, t)
    const other = isUnderWay ? undefined : needs.elsewhere?.(bot.id)
    return other && new MoveRefused('elsewhere', { ...words, other: other.to }, t)
  }

  return {
    async kick() {
      await lost.look()
      await engine.kick()
    },
    close() {
      stopWatching()
      engine.close()
    },
    letGoAndClose() {
      stopWatching()
      return engine.letGoAndClose()
    },
    /** Begins a move. Fails at once when it can't be, and settles when it stands. */
    start(bot: BotMove['bot'], { to: toKey, from: fromKey = 'computer' }: { to: PlaceKey; from?: PlaceKey }) {
      const [to, from] = [place(toKey), place(fromKey)]
      if (!ID.test(bot.id)) throw new MoveRefused('gone', { bot: '', place: to?.name ?? '', from: from?.name ?? '' }, t)
      if (!to || !from || (toKey === 'computer') === (fromKey === 'computer'))
        throw Object.assign(new Error(t('native.placeMove.notAPlace')), { code: 'unreachable' })
      const why = whyNot(bot, to, from)
      if (why) throw why
      progress.delete(bot.id)
      return engine.start({
        bot,
        team: { id: to.id, name: to.name },
        to: endOf(to),
        from: { id: from.id, name: from.name, ...endOf(from) },
        ...(fromKey === 'cloud' && whose()),
      })
    },
    /** Whether the person's word still counts: not once the switch is decided. */
    cancel(botId: string): boolean {
      const noted = engine.note(botId, ({ phase, switching }) =>
        phase === 'done' || switching ? undefined : { cancelled: true },
      )
      if (!noted) return false
      gates.get(botId)?.end()
      progress.delete(botId)
      void engine.kick()
      return true
    },
    retry: engine.retry,
    /** The person closed the line of a bot that has moved. */
    seen: (botId: string) => void engine.note(botId, ({ phase }) => (phase === 'done' ? { told: true } : undefined)),
    views: (): readonly PlaceMoveView[] =>
      all()
        .filter(({ told }) => !told)
        .map((move) =>
          viewOf(move, { isInReach: isInReach(move), progress: progress.get(move.bot.id), now: now(), t }),
        ),
    /** The bots on their way, by the places at both ends. */
    moving: () => all().filter(({ phase }) => phase !== 'done'),
    /** Whether one goes on by itself. */
    underWay: () => goOn(engine.moves),
  }
}
const endOf = ({ key, environmentId, savedAs, origin }: MovePlace) => ({ key, environmentId, savedAs, origin })
export type PlaceMoves = ReturnType<typeof createPlaceMoves>
