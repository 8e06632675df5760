import { randomUUID } from 'node:crypto'
import type { CloudTarget, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CloudSend } from '../cloud-send/cloud-send.ts'
import type { LeaseUser } from '../one-home/move-lease.ts'
import type { HomeHere, OneHomeCloud } from '../one-home/needs.ts'
import { computerName } from '../one-home/this-computer.ts'
import { botsOf, choiceIn, createNotes, MY_CLOUD } from './chosen-record.ts'
import { createLinesHere } from './lines-here.ts'
import { linesThere } from './lines-there.ts'
import { createMoveEngine, type Verdict } from './move-engine.ts'
import { type BotMove, isHeld, type MoveLine } from './move-record.ts'
import { goOn, type Traveller, travellersOf } from './move-table.ts'
import { toMyCloud } from './to-my-cloud.ts'
import { createLostMoves, isCloudGone, isForCloud, type WhoseCloud } from './whose-cloud.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]
const ERROR_MAX = 300

interface Bot {
  readonly id: string
  readonly name: string
}
/** What this computer's page shows of the latest move. */
type ChosenLine = MoveLine & {
  readonly commandsError?: string
  /** These bots can still stay. */
  readonly cancel?: true
}

export interface ChosenMovesNeeds {
  readonly journal: JsonFile
  readonly local: Pick<HomeHere, 'call' | 'json' | 'frozen'>
  /** Whether this computer's own copy is what answers. */
  readonly ownCopy?: () => boolean
  readonly send: Pick<CloudSend, 'send' | 'check' | 'letGo' | 'setItem'>
  /** My Cloud, by what the service says of it now. */
  readonly cloud: () => OneHomeCloud | null
  /** Nothing while it can't be signed in at. */
  readonly target: () => CloudTarget | undefined
  readonly sessionAt: (cloud: CloudTarget) => Promise<OwnerSession>
  readonly turn: LeaseUser
  /** The service's word that a Cloud of this account's is gone. */
  readonly gone: (origin: string) => Promise<unknown>
  /** The same bot on its way by another kind of move. */
  readonly elsewhere?: (botId: string) => Traveller | undefined
  readonly installation: () => Promise<string | null>
  /** Without it the folders wait until there is one. */
  readonly lend?: (folders: readonly string[]) => Promise<unknown>
  readonly onChange?: () => void
  readonly clock?: Clock
  /** The time of day. */
  readonly now?: () => number
  readonly log: Log
}

/** Takes bots that the person chose from this computer to My Cloud, together. The others go on working here. */
export function createChosenMoves({
  journal,
  local,
  ownCopy = () => true,
  send,
  cloud,
  target,
  sessionAt,
  turn,
  gone,
  elsewhere = () => undefined,
  installation,
  lend,
  onChange = () => {},
  clock = realClock,
  now = Date.now,
  log,
}: ChosenMovesNeeds) {
  const notes = createNotes({ journal, changed: onChange })
  const isDropped = (move: BotMove) => choiceIn(notes.now(move)).dropped === true
  const isOwn = (move: BotMove) => {
    const mine = cloud()
    return mine !== null && isForCloud(move, mine.account, mine)
  }
  const goingOn = () => notes.moves().filter((move) => !isForAnother(move))
  const lost = createLostMoves(notes.moves, isGone)
  const linesHere = createLinesHere({ journal, local, cloud, gone })
  let closed = false
  let lending = false
  let again: (() => void) | undefined

  const engine = createMoveEngine({
    journal,
    called: 'bot move',
    verdict,
    cancelled: isDropped,
    makeRoom: joined,
    sides(move) {
      const origin = () => {
        const mine = target()
        if (!mine || !isOwn(move)) throw new Error('This computer has no My Cloud for these bots now.')
        return mine.origin
      }
      const there = async () => {
        origin()
        return sessionAt(target() as CloudTarget)
      }
      const computer = () => computerName(local)
      return toMyCloud(move, {
        notes,
        local,
        send,
        turn,
        computer,
        clock,
        log,
        origin,
        session: there,
        isLost: () => lost.has(move) || (isOwn(move) && cloud()?.ended === true),
        lines: linesThere(move, { notes, session: there, installation, computer, log }),
        goesElsewhere: (id) => elsewhere(id) !== undefined,
        isOver: () => closed || isDropped(move),
        closed: () => void lendFolders(),
      })
    },
    onChange,
    clock,
    now,
    log,
  })

  return {
    kick,
    /** Nothing when all of them are on their way already. */
    start(
      chosen: readonly Bot[],
      {
        keepFolders = true,
        commandsError = '',
      }: { readonly keepFolders?: boolean; readonly commandsError?: string } = {},
    ): string | null {
      const mine = cloud()
      if (!mine?.origin) throw new Error('This computer has no My Cloud yet.')
      const going = new Set(travellersOf(goingOn()).map(({ id }) => id))
      const bots = chosen.filter(({ id }) => !going.has(id) && !elsewhere(id))
      const [first] = bots
      if (!first) return null
      leaveWaiting(new Set(bots.map(({ id }) => id)))
      const id = `bots-${randomUUID()}`
      const whose: WhoseCloud = { account: mine.account, cloud: { origin: mine.origin, id: mine.id } }
      engine
        .start({
          bot: { id, name: first.name },
          team: MY_CLOUD,
          bots,
          ...whose,
          ...(!keepFolders && { keepFolders }),
          ...(commandsError && { commandsError: commandsError.slice(0, ERROR_MAX) }),
        })
        .catch((error) => log(`bot move: ${reasonOf(error)}`))
      return id
    },
    view,
    seen() {
      engine.seen()
      return view()
    },
    retry: engine.retry,
    /** The bots of every move that isn't done, one that was stopped included. */
    moving: () =>
      goingOn()
        .filter(({ phase }) => phase !== 'done')
        .flatMap((move) => botsOf(move).map(({ id }) => id)),
    /** Those that a move which was called off has yet to let go of. They begin no other one before. */
    ending: () => travellersOf(goingOn().filter(isDropped)).map(({ id }) => id),
    /** Whether one of this account's goes on by itself. */
    underWay: () => goOn(() => goingOn().filter((move) => choiceIn(move).account === cloud()?.account)),
    /** Everything moves instead: each choice ends that isn't at its switch yet. */
    drop: () => end(notes.moves().filter(mayStay)),
    /** The person calls off the move that they see. Answers whether they still could. */
    callOff(): boolean {
      const move = shown()
      if (!move || !mayStay(move)) return false
      end([move]).catch((error) => log(`bot move: ${reasonOf(error)}`))
      return true
    },
    /** This bot came back from My Cloud by itself, or went on from there. */
    forget(botId: string) {
      linesHere.wentOn(botId).catch((error) => log(`bot move: ${reasonOf(error)}`))
      notes.edit((move) => {
        if (move.phase !== 'done' || !botsOf(move).some(({ id }) => id === botId)) return move
        const bots = botsOf(move).filter(({ id }) => id !== botId)
        return bots.length ? { ...move, bots } : undefined
      })
    },
    close() {
      closed = true
      again?.()
      engine.close()
    },
  }

  /** Goes on with every move, and brings back what lived on a Cloud that is gone. */
  async function kick() {
    await linesHere.note().catch((error) => log(`bot move: the lines here are read later (${reasonOf(error)})`))
    await lost.look()
    await engine.kick()
    await bringBack()
    await lendFolders()
  }

  /**
   * Only the service's own word stops a move. Until it says anything a move that holds nobody waits, and one that holds
   * bots goes on: it fails, which gives them back.
   */
  function verdict(move: BotMove): Verdict {
    // Nothing that it asks of this computer would reach these bots.
    if (!ownCopy()) return { wait: MINUTE }
    const mine = cloud()
    if (move.phase === 'switch') return isOwn(move) || lost.has(move) ? 'go' : { wait: HOUR }
    const mayWait = move.phase === 'copy' && !move.thaw
    if (!mine?.verified) return mayWait ? { wait: MINUTE } : 'go'
    const { account } = choiceIn(move)
    if (account === mine.account && (mine.ended || !mine.moves)) return { stop: 'My Cloud takes no bots now.' }
    if (!isOwn(move)) return mayWait ? { wait: HOUR } : 'go'
    return mayWait && !mine.ready ? { wait: MINUTE } : 'go'
  }

  function shown(): BotMove | undefined {
    return notes.moves().findLast(({ told }) => !told)
  }

  function view(): ChosenLine | null {
    const line = engine.view()
    if (!line) return null
    const move = shown()
    if (!move || isForAnother(move)) return null
    const { commandsError } = choiceIn(move)
    return { ...line, ...(commandsError && { commandsError }), ...(mayStay(move) && { cancel: true }) }
  }

  async function end(ending: readonly BotMove[]) {
    if (!ending.length) return
    for (const move of ending) notes.note(move, { dropped: true, told: true, ...(isHeld(move) && { thaw: true }) })
    // Now, whatever its run is at: this computer may soon stop as a whole, and then frees nobody.
    for (const move of ending) if (await free(move)) notes.note(move, { thaw: undefined })
    await engine.kick()
  }

  /** It holds nobody and goes to another Cloud than My Cloud is by now, for which it may wait for ever. */
  function isForAnother(move: BotMove) {
    const mine = cloud()
    return mine?.verified === true && mine.origin !== null && move.phase === 'copy' && !move.thaw && !isOwn(move)
  }

  /** A bot that is chosen anew leaves the move that was stopped with it, or that waits for another Cloud. */
  function leaveWaiting(chosen: ReadonlySet<string>) {
    notes.edit((move) => {
      const stays = botsOf(move).filter(({ id }) => !chosen.has(id))
      const waits = move.stopped || isForAnother(move)
      if (!waits || move.phase === 'done' || stays.length === botsOf(move).length) return move
      return stays.length ? { ...move, bots: stays } : undefined
    })
  }

  /** Whether each of its bots works here again. */
  async function free(move: BotMove): Promise<boolean> {
    const ends = botsOf(move).map(({ id }) => local.call('DELETE', `/api/bot-moves/${id}`))
    const ended = await Promise.allSettled(ends)
    return ended.every((end) => end.status === 'fulfilled' && (end.value.ok || end.value.status === 404))
  }

  /** The move's own Cloud has ended, or is gone while My Cloud is another one. */
  async function isGone(move: BotMove): Promise<boolean> {
    const mine = cloud()
    const { account, cloud: its } = choiceIn(move)
    if (its) return isCloudGone(move, mine, gone)
    return mine?.verified === true && mine.ended && account === mine.account
  }

  async function bringBack() {
    for (const move of notes.moves()) {
      if (closed || move.phase !== 'done' || !ownCopy() || !(await isGone(move))) continue
      for (const { id } of botsOf(move)) {
        // One that was leaving that Cloud may have a home by now.
        if (elsewhere(id)) return lookAgain()
        const isBack = await comesBack(id)
        if (isBack) continue
        log(`bot move: ${id} comes back later`)
        return
      }
      notes.edit((one) => (one.bot.id === move.bot.id ? undefined : one))
    }
  }

  function lookAgain() {
    again ??= clock.after(MINUTE, () => {
      again = undefined
      kick().catch((error) => log(`bot move: ${reasonOf(error)}`))
    })
  }

  /** One whose line leads elsewhere by now has its home there. */
  async function comesBack(bot: string): Promise<boolean> {
    try {
      // A computer that has stopped refuses just the same, and says nothing of the bot.
      if (await local.frozen()) return false
      const answer = await local.call('POST', `/api/bot-moves/${bot}`, { v: 1, state: 'back', team: MY_CLOUD })
      return answer.ok || (answer.own && (answer.status === 409 || answer.status === 404))
    } catch {
      return false
    }
  }

  /** The folders that the bots work in stay on this computer. */
  async function lendFolders() {
    if (!lend || lending || closed) return
    lending = true
    try {
      for (const move of notes.moves()) {
        const { lend: folders } = choiceIn(move)
        if (move.phase !== 'done' || !folders) continue
        if (folders.length) await lend(folders)
        notes.note(move, { lend: undefined })
      }
    } catch (error) {
      log(`bot move: lending waits (${reasonOf(error)})`)
    } finally {
      lending = false
    }
  }
}
export type ChosenMoves = ReturnType<typeof createChosenMoves>

const mayStay = ({ phase }: BotMove) => phase !== 'switch' && phase !== 'done'

/** Makes room: what was told of and has nothing left to do only says which bots come back, and from which Cloud. */
function joined(moves: readonly BotMove[]): readonly BotMove[] {
  const kept: BotMove[] = []
  for (const move of moves) {
    const isSettled = (one: BotMove) => one.phase === 'done' && one.told === true && !choiceIn(one).lend
    const at = isSettled(move) ? kept.findIndex((one) => isSettled(one) && whoseOf(one) === whoseOf(move)) : -1
    const before = kept[at]
    if (!before) kept.push(move)
    else
      kept[at] = { ...before, bots: [...new Map([before, move].flatMap(botsOf).map((bot) => [bot.id, bot])).values()] }
  }
  return kept
}
function whoseOf(move: BotMove) {
  const { account, cloud } = choiceIn(move)
  return JSON.stringify([account, cloud?.id ?? cloud?.origin])
}
