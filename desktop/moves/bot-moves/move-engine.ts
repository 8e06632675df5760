import { waitOfLimit } from '../../cloud/cloud-account/code-allowance.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { sentence } from '../cloud-send/outcome.ts'
import { copyWait, lookWait } from '../one-home/pauses.ts'
import {
  type BotMove,
  isHeld,
  lineOf,
  MOVES_MAX,
  type MoveLine,
  type MovePhase,
  readMoves,
  routinesOn,
} from './move-record.ts'
import type { Traveller } from './move-table.ts'

const MINUTE = 60_000
const CHECK_PASSES = 3
const BUSY_POLL_MS = 5_000
const SWITCH_RETRY_MS = 2 * MINUTE
const RETRY_MAX_MS = 60 * MINUTE
/** More than any move needs from its beginning to its end. */
const STEPS_MAX = 12
const WAIT_MS = { least: 250, most: 6 * 60 * MINUTE }

/** Both places and what goes between them, for one run of one move. Whatever can't be done fails with one sentence. */
export interface MoveSides {
  /** Looks the bot up before anything goes. What it answers is kept with the move. */
  prepare?(): Promise<Partial<BotMove>>
  /** The other place takes it in, or has it already. */
  begin(): Promise<{ readonly name?: string; readonly done?: true }>
  /** One pass of all that belongs to it. */
  carry(how: { readonly final: boolean }): Promise<unknown>
  arrived(): Promise<boolean>
  /** It starts nothing more here. Asked twice, it is held once. */
  hold(): Promise<{ readonly held: readonly string[] } | { readonly busy: string }>
  /** It goes on here as it was. */
  letGo(): Promise<unknown>
  switchOn(routines: readonly string[]): Promise<unknown>
  /** Here, a line that leads to it stays. */
  leaveLine(): Promise<unknown>
  close(): Promise<unknown>
}

/** Whether a move may go on now. */
export type Verdict = 'go' | { readonly wait: number } | { readonly stop: string }

/** A failure of the sides that says more than its words. */
interface MoveError extends Error {
  /** No other try would help: the move stops until the person asks. */
  readonly final?: boolean
  /** At the switch, before the other place had the bot: it is let go of. */
  readonly restart?: boolean
}

export interface MoveEngineNeeds {
  readonly journal: JsonFile
  /** Opens nothing by itself: a side is signed in when it is first asked. */
  readonly sides: (move: BotMove) => MoveSides
  /** Asked before each run. Before the switch, a stop lets go of the bot. */
  readonly verdict: (move: BotMove) => Verdict
  /** The person called it off. */
  readonly cancelled?: (move: BotMove) => boolean
  /** The same bot on its way by another kind of move. */
  readonly elsewhere?: (botId: string) => Pick<Traveller, 'name' | 'to'> | undefined
  /** What becomes of the others when a move begins: the lines of those that are over are closed. */
  readonly beside?: (moves: readonly BotMove[]) => readonly BotMove[]
  /** What makes room for another move when as many as can be are kept. */
  readonly makeRoom?: (moves: readonly BotMove[]) => readonly BotMove[]
  readonly onChange?: (line: MoveLine | null) => void
  /** How the log calls these moves. */
  readonly called: string
  readonly now?: () => number
  readonly clock?: Clock
  readonly log: Log
}

/** What a step of a move leads to: the next step, a later run, or nothing before somebody asks. */
type Next = 'go on' | 'later'

/**
 * Takes bots from one place to another. Each is alive in exactly one of them: until the switch a failure gives it back to
 * where it was, and from there on the move only goes forward. Each step is on disk before the next begins.
 */
export function createMoveEngine({
  journal,
  sides: sidesOf,
  verdict,
  cancelled = () => false,
  elsewhere = () => undefined,
  beside = closeDone,
  makeRoom = dropOldestDone,
  onChange = () => {},
  called,
  now = Date.now,
  clock = realClock,
  log,
}: MoveEngineNeeds) {
  let closed = false
  let running: Promise<void> | undefined
  let again = false
  let timer: { readonly at: number; readonly off: () => void } | undefined

  const read = () => readMoves(journal.read())
  const write = (moves: readonly BotMove[]) => {
    journal.write({ v: 1, moves })
    publish()
  }
  const find = (botId: string) => read().find(({ bot }) => bot.id === botId)
  /** The person may have said so while a step was under way. */
  const isCalledOff = (move: BotMove) => cancelled(find(move.bot.id) ?? move)
  /** Why it may no longer go there. That can come true at any step, and the other place might take it all the same. */
  function stopOf(move: BotMove): string | undefined {
    const may = verdict(move)
    return typeof may === 'object' && 'stop' in may ? may.stop : undefined
  }

  /** What each phase asks of the two places, and what follows. */
  const steps: Record<Exclude<MovePhase, 'done'>, (move: BotMove, sides: MoveSides) => Promise<Next>> = {
    async copy(move, sides) {
      let name: string | undefined
      try {
        if (sides.prepare) change(move, await sides.prepare())
        const there = await sides.begin()
        name = there.name ?? move.name
        if (there.done) return change(move, { phase: 'switch', teamDone: true, name })
      } catch (error) {
        if (!(error as MoveError).final) throw error
        change(move, { failing: true, stopped: true, error: sentence(reasonOf(error)), retryAt: undefined })
        return 'later'
      }
      change(move, { name })
      await sides.carry({ final: false })
      return change(move, { phase: 'freeze' })
    },
    async freeze(move, sides) {
      const answer = await sides.hold()
      if ('busy' in answer) return later(BUSY_POLL_MS)
      return change(move, { phase: 'final', held: [...answer.held], frozenAt: now() })
    },
    async final(move, sides) {
      await sides.carry({ final: true })
      return change(move, { phase: 'check', passes: 1 })
    },
    async check(move, sides) {
      let passes = move.passes ?? 1
      while (!(await sides.arrived())) {
        if (passes >= CHECK_PASSES) throw new Error(`Some of ${move.bot.name} did not reach ${move.team.name}.`)
        await sides.carry({ final: true })
        passes += 1
        change(move, { passes })
      }
      // The last look at this: from the switch on it could only go forward.
      if (isCalledOff(move) || stopOf(move) !== undefined) return 'later'
      return change(move, { phase: 'switch', passes, checkedAt: now() })
    },
    async switch(move, sides) {
      if (!move.teamDone) {
        await sides.switchOn(routinesOn(move.held))
        change(move, { teamDone: true })
      }
      await sides.leaveLine()
      const over = { error: undefined, failing: undefined, retryAt: undefined, tries: undefined, told: undefined }
      return change(move, { phase: 'done', doneAt: now(), ...over })
    },
  }

  return {
    kick,
    /** Nothing while the journal can't be read. */
    view: line,
    /** The bot's move, while it is on its way. */
    moving: (botId: string) => read().find(({ bot, phase }) => bot.id === botId && phase !== 'done'),
    moves: read,
    /** The mover's own word on a move, written at one stroke. Nothing when there is none, or nothing to change. */
    note(botId: string, decide: (move: BotMove) => Partial<BotMove> | undefined): BotMove | undefined {
      const move = find(botId)
      const fields = move && decide(move)
      if (!fields) return undefined
      change(move, fields)
      return find(botId)
    },

    /** Begins a move, or goes on with the same one. Fails at once when it can't; what it answers settles when it stands. */
    start({ bot, team, ...own }: Pick<BotMove, 'bot' | 'team'> & Readonly<Record<string, unknown>>): Promise<void> {
      const known = find(bot.id)
      if (known && known.phase !== 'done' && !known.stopped) {
        if (known.team.id !== team.id) throw new MovingElsewhere({ name: known.bot.name, to: known.team.name })
        return kick()
      }
      const other = elsewhere(bot.id)
      if (other) throw new MovingElsewhere(other)
      const kept = beside(read().filter((move) => move.bot.id !== bot.id))
      const fitting = kept.length < MOVES_MAX ? kept : makeRoom(kept)
      if (fitting.length >= MOVES_MAX) throw new Error('Too many bots are moving. Try again once some have arrived.')
      write([...fitting, { ...own, bot, team, phase: 'copy', startedAt: now() } as BotMove])
      return kick()
    },
    /** The person asks for another try now. */
    retry() {
      const stays = ({ phase, stopped, bot }: BotMove) => phase === 'done' || (stopped && elsewhere(bot.id))
      write(read().map((move) => (stays(move) ? move : without(move, 'retryAt', 'stopped'))))
      return kick()
    },
    /** The person closed the line. */
    seen() {
      write(read().map((move) => (move.phase === 'done' || move.failing ? { ...move, told: true as const } : move)))
      return line()
    },
    close,
    /** The app ends. What a move holds goes on where it was until the next start, which takes it anew. */
    async letGoAndClose() {
      close()
      const held = read().filter((move) => isHeld(move) && move.phase !== 'switch')
      // One that is just being held can't be let go of before it is.
      const holding = held.some(({ phase }) => phase === 'freeze') ? running : undefined
      const free = (move: BotMove) => async () => {
        await holding
        return letGoAlone(move)
      }
      await Promise.all(held.map((move) => giveBack(move, {}, free(move))))
    },
  }

  function close() {
    closed = true
    timer?.off()
  }

  /** Goes on with every move from where it stands. */
  function kick(): Promise<void> {
    again = true
    running ??= sweepAll().finally(() => {
      running = undefined
      publish()
    })
    return running
  }

  async function sweepAll() {
    while (again && !closed) {
      again = false
      try {
        await sweep()
      } catch (error) {
        log(`${called}: ${reasonOf(error)}`)
        later(lookWait(again))
        again = false
      }
    }
  }

  async function sweep() {
    for (const { bot } of read()) {
      const move = find(bot.id)
      if (!move || move.phase === 'done' || closed || (await isOver(move))) continue
      if (move.stopped && !move.thaw) continue
      const may = verdict(move)
      if (typeof may === 'object' && 'wait' in may) {
        later(may.wait)
        continue
      }
      // Nobody can talk to a bot that is held, so that comes before any wait.
      if (move.thaw) {
        if (!(await letGoAlone(move))) continue
        change(move, { thaw: undefined })
      }
      if (dueIn(move) === 0 && !move.stopped) await run(move)
      const after = find(bot.id)
      if (after && !(await isOver(after)) && dueIn(after) > 0) later(dueIn(after))
    }
  }

  /** Ends a move that was called off, or that may no longer go there. From the switch on it only goes forward. */
  async function isOver(move: BotMove): Promise<boolean> {
    if (move.phase === 'switch' || move.phase === 'done') return false
    if (cancelled(move)) {
      await cancel(move)
      return true
    }
    const reason = stopOf(move)
    if (reason === undefined) return false
    if (!move.stopped || move.thaw) await stop(move, reason)
    return true
  }

  async function run(first: BotMove) {
    if (first.waits !== undefined) change(first, { waits: undefined })
    const sides = sidesOf(first)
    try {
      for (let step = 0; step < STEPS_MAX; step += 1) {
        const move = find(first.bot.id)
        if (!move || move.phase === 'done' || move.stopped || closed) return
        if (move.phase !== 'switch' && (cancelled(move) || stopOf(move) !== undefined)) return
        if ((await take(move, sides)) === 'later') return
      }
    } finally {
      await sides.close().catch(() => {})
    }
  }

  async function take(move: BotMove, sides: MoveSides): Promise<Next> {
    const { phase, bot } = move
    if (phase === 'done') return 'later'
    try {
      return await steps[phase](move, sides)
    } catch (error) {
      if (closed) return 'later'
      if (phase !== 'switch') return fail(move, sides, error)
      if ((error as MoveError).restart && !find(bot.id)?.teamDone) return fail(move, sides, error)
      log(`${called}: switching ${bot.id} over goes on later (${reasonOf(error)})`)
      change(move, { error: sentence(reasonOf(error)), retryAt: now() + SWITCH_RETRY_MS })
      return later(SWITCH_RETRY_MS)
    }
  }

  /** Gives the bot back to where it was. The move begins again from its copy. */
  async function fail(move: BotMove, sides: MoveSides, error: unknown): Promise<Next> {
    const { bot, phase } = move
    if (phase !== 'switch' && isCalledOff(move)) return 'later'
    const reason = sentence(reasonOf(error)) ?? 'The team did not answer.'
    log(`${called}: ${bot.id}: ${phase} failed (${reason})`)
    const tries = (move.tries ?? 0) + 1
    const limit = waitOfLimit(error)
    const again = { tries, retryAt: now() + Math.max(copyWait(tries), limit ?? 0) }
    if (limit !== undefined && !isHeld(move)) change(move, { ...again, waits: reason, failing: undefined })
    else await giveBack(move, { ...again, error: reason, failing: true }, () => letGo(move, sides))
    return 'later'
  }

  async function stop(move: BotMove, reason: string) {
    await giveBack(move, { failing: true, stopped: true, error: sentence(reason), retryAt: undefined })
  }

  /**
   * Back to the copy. That is on disk before the bot is let go of: a move that the app's end cut off in between would go on
   * as if it were still held.
   */
  async function giveBack(move: BotMove, fields: Partial<BotMove>, free = () => letGoAlone(move)) {
    const thaw = isHeld(move) || undefined
    change(move, { ...fields, phase: 'copy', passes: 0, thaw })
    if (thaw && (await free())) change(move, { thaw: undefined })
  }

  async function cancel(move: BotMove) {
    if (!(await letGoAlone(move))) return
    write(read().filter(({ bot }) => bot.id !== move.bot.id))
  }

  async function letGoAlone(move: BotMove): Promise<boolean> {
    const sides = sidesOf(move)
    try {
      return await letGo(move, sides)
    } finally {
      await sides.close().catch(() => {})
    }
  }

  /** Whether the bot works where it was. Otherwise it is let go of in a minute. */
  async function letGo({ bot }: BotMove, sides: MoveSides): Promise<boolean> {
    try {
      await sides.letGo()
      return true
    } catch (error) {
      log(`${called}: ${bot.id} is let go of later (${reasonOf(error)})`)
      later(MINUTE)
      return false
    }
  }

  /** Writes down a step. Others write between two steps, so the journal is read anew. */
  function change({ bot, startedAt, phase }: BotMove, fields: Partial<BotMove>): Next {
    const moves = read()
    const at = moves.findIndex((move) => move.bot.id === bot.id && move.startedAt === startedAt)
    const now = moves[at]
    // A step whose bot was let go of meanwhile leads nowhere.
    if (!now || (fields.phase && now.phase !== phase)) return 'later'
    write(moves.with(at, defined({ ...now, ...fields } as BotMove)))
    return 'go on'
  }

  /** A time further ahead than any wait comes from a wrong clock. */
  function dueIn({ retryAt = 0 }: BotMove): number {
    const ms = retryAt - now()
    return ms > 0 && ms <= RETRY_MAX_MS ? ms : 0
  }

  /** The soonest wait wins: a held bot isn't kept waiting for another one's hour. */
  function later(ms: number): Next {
    const wait = Math.min(Math.max(ms, WAIT_MS.least), WAIT_MS.most)
    const at = clock.now() + wait
    if (closed || (timer && timer.at <= at)) return 'later'
    timer?.off()
    const off = clock.after(wait, () => {
      timer = undefined
      void kick()
    })
    timer = { at, off }
    return 'later'
  }

  function line(): MoveLine | null {
    try {
      return lineOf(read())
    } catch {
      return null
    }
  }

  function publish() {
    try {
      onChange(line())
    } catch {
      // Whoever shows it can't keep a bot from moving.
    }
  }
}

/** The bot is on its way to another place already. */
export class MovingElsewhere extends Error {
  readonly bot: string
  readonly team: string

  constructor({ name, to }: Pick<Traveller, 'name' | 'to'>) {
    super(`${name} is moving to ${to}.`)
    this.bot = name
    this.team = to
  }
}

const closeDone = (moves: readonly BotMove[]) =>
  moves.map((move) => (move.phase === 'done' ? { ...move, told: true as const } : move))

function dropOldestDone(moves: readonly BotMove[]): readonly BotMove[] {
  const oldest = moves.findIndex(({ phase }) => phase === 'done')
  return oldest < 0 ? moves : moves.toSpliced(oldest, 1)
}

const defined = (move: BotMove): BotMove =>
  Object.fromEntries(Object.entries(move).filter(([, value]) => value !== undefined)) as BotMove

const without = (move: BotMove, ...names: (keyof BotMove)[]): BotMove =>
  Object.fromEntries(Object.entries(move).filter(([name]) => !names.includes(name))) as BotMove
