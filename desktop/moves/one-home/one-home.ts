import { type Clock, dayClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import { copy, freeze, wait } from './copy-to-freeze.ts'
import { check, final } from './final-and-check.ts'
import { follow, judged } from './following.ts'
import { GUARDS, otherAccount } from './guards.ts'
import { awayIn, createJournal, type OneHomeJournal, underWay, waitLeft } from './journal.ts'
import { createKeepChoice } from './keep-choice.ts'
import { createMove, type Look, type Move, type WaysHome } from './move.ts'
import { lineOf } from './move-line.ts'
import type { OneHomeNeeds } from './needs.ts'
import { lookWait } from './pauses.ts'
import { aboutPhase, type Phase } from './phases.ts'
import { createRejoin } from './rejoin.ts'
import { switchOver } from './switch-over.ts'

/** What each phase does. It writes the next one and answers whether the move goes on at once. */
const STEPS: { readonly [Name in Phase]?: (move: Move, journal: OneHomeJournal) => Promise<boolean> } = {
  copy,
  wait,
  freeze,
  final,
  check,
  switch: switchOver,
}
const STEPS_MAX = 12

/**
 * The one move of this computer's bots to their home. Each look at it goes on from its journal, whatever ended the last
 * one: a pause, a failure, or the app itself.
 */
export function createOneHome({
  needs,
  files,
  ways = {},
  onChange = () => {},
  clock = dayClock,
  log,
  t = englishText.t,
}: {
  readonly needs: OneHomeNeeds
  readonly files: { readonly journal: JsonFile; readonly keep: JsonFile }
  readonly ways?: Partial<WaysHome>
  /** Hears the move's line after every change. */
  readonly onChange?: (line: object | null) => void
  readonly clock?: Clock
  readonly log: Log
  readonly t?: NativeText
}) {
  let running: Promise<void> | undefined
  let again = false
  /** At the last look; nothing before the first, and while nobody was signed in. */
  let wasReady: boolean | undefined

  const untilClosed = (file: JsonFile): JsonFile => ({
    ...file,
    write(value) {
      if (move.closed) throw new Error('The app is closing.')
      file.write(value)
    },
  })
  const journal = createJournal({ file: untilClosed(files.journal), now: clock.now, changed: publish })
  const keep = createKeepChoice({ file: untilClosed(files.keep), now: clock.now })
  const move = createMove({ needs, ways, journal, keep, clock, log, t, publish, onTime: () => void kick() })

  return {
    kick,
    view,
    /** The bots' home is elsewhere. */
    away: () => awayIn(stored()) || (stored()?.phase === 'back' && stored()?.behind?.stuck === true),
    /** An update of the app waits. */
    busy: () => running !== undefined || isSending() || isCutShort(),
    /** Before the bots have a home elsewhere, or on their way back: it goes by what the service says. */
    underWay() {
      const { phase, paused } = stored() ?? {}
      return phase !== undefined && phase !== 'done' && phase !== 'back' && !paused && !isOthers()
    },
    /** The person can't turn to another account. */
    moving: () => !isOthers() && (isSending() || isCutShort()),
    keeps: () => keep.on(),
    /** Where the move stands. */
    journal: stored,
    /** Turns the switch that keeps the bots on this computer. */
    keep(on: boolean): Promise<void> {
      if (!on && underWay(journal.read())) throw new Error(t('native.cloud.keepUnderWay'))
      keep.turn(on)
      publish()
      return kick()
    },
    /** The person doesn't want to wait for the next try. */
    retry(): Promise<void> {
      if (stored()?.phase === 'copy') journal.change({ retryAt: undefined, hourly: undefined })
      return kick()
    },
    /** The person closed the line. */
    seen() {
      const { phase, told } = stored() ?? {}
      if ((phase === 'done' || phase === 'back') && !told) journal.change({ told: true })
      return view()
    },
    /** My Cloud made something that this computer lacks. */
    rejoin: createRejoin(move, { kick }),
    /** One of the bots that live there has gone on into a team. */
    wentOn(botId: string) {
      const now = journal.read()
      if (awayIn(now)) journal.change({ wentOn: [...new Set([...(now?.wentOn ?? []), botId])] })
    },
    /** This computer runs the bots again: what it lacked is no matter any more. */
    joined() {
      const { phase, behind } = stored() ?? {}
      if (phase === 'back' && behind) journal.change({ behind: undefined })
    },
    /** A send got further. */
    changed: publish,
    /** What only a look finds out. */
    facts: () => ({ noted: move.noted, waiting: move.heldBy && (move.heldBy.what ?? '') }),
    close: move.close,
  }

  /** Goes on from where the move is. Settles once that is looked at, also when a look is under way. */
  function kick(): Promise<void> {
    if (move.closed || !needs.signInKnown()) return Promise.resolve()
    if (running) again = true
    running ??= lookUntilStill()
    return running
  }

  async function lookUntilStill() {
    do {
      again = false
      try {
        await look()
        if (!again) await letGo()
      } catch (error) {
        if (!move.closed) {
          log(`one home: ${reasonOf(error)}`)
          move.later(lookWait(again))
          again = false
        }
      }
    } while (again && !move.closed)
    // At once: whoever asks from here on is heard by no look of this run.
    running = undefined
    publish()
  }

  async function look() {
    move.noted = null
    // While either can't be read, nobody knows what the person wants or where the bots are.
    keep.on()
    journal.read()
    const found = weigh(needs.cloud())
    for (const guard of GUARDS) if (await guard.ends(move, found)) return
    await goOn()
  }

  function weigh(said: ReturnType<typeof needs.cloud>): Look {
    follow(move, said)
    const cloud = judged(said, journal.read())
    const cameBack = wasReady === false && cloud?.ready === true
    wasReady = cloud?.ready
    const now = journal.read()
    // A way home failed for other reasons.
    const isDue = cameBack && !now?.hourly && now?.phase !== 'keeping'
    if (isDue && now?.retryAt !== undefined && !isOthers()) journal.change({ retryAt: undefined })
    const left = journal.read()
    return { said, cloud, waits: left ? waitLeft(left, clock.now()) : 0 }
  }

  /** Step by step, for as long as nothing has to be waited for. */
  async function goOn() {
    for (let steps = 0; steps < STEPS_MAX; steps += 1) {
      const now = journal.read()
      const step = now && STEPS[now.phase]
      if (!step || move.closed || keep.on()) return
      const { frozen } = aboutPhase(now.phase)
      if (isOthers()) {
        if (frozen) await move.failed(otherAccount(move))
        return
      }
      // Somebody let this computer go on: what is written here since has still to go.
      if (frozen && !(await needs.local.frozen())) journal.change({ phase: 'wait' })
      else if (!(await step(move, now))) return
    }
  }

  /** The turn is for others once no step needs it. */
  async function letGo() {
    const now = journal.read()
    if (move.rest || (now && !now.paused && aboutPhase(now.phase).moving)) return
    await move.endTurn()
  }

  function view(): object | null {
    const now = stored()
    if (isOthers() || waitsForSignIn()) return null
    // Whoever lets go of bots that they kept here is asked, too: nothing moves before.
    const mayChoose = !now || now.lives || (now.phase === 'back' && (now.kept || now.told))
    if (move.choosing && mayChoose && !keep.on()) return { phase: 'choose' }
    return lineOf(now, { ...move, snapshot: needs.send.snapshot(), now: clock.now(), t })
  }

  function publish() {
    try {
      onChange(view())
    } catch {
      // Whoever listens can't keep the move from going on.
    }
  }

  /** For those who only ask: an unreadable journal says nothing. */
  function stored() {
    try {
      return journal.read()
    } catch {
      return null
    }
  }

  function isOthers() {
    const [now, cloud] = [stored(), needs.cloud()]
    return now !== null && cloud !== null && cloud.account !== now.cloud.account
  }
  /** The person signed out while the bots were still here. Nothing goes on until they are back. */
  function waitsForSignIn() {
    const phase = stored()?.phase
    return (phase === 'copy' || phase === 'wait') && needs.signInKnown() && needs.cloud() === null
  }
  function isSending() {
    return needs.send.snapshot().running !== null
  }
  function isCutShort() {
    const now = stored()
    return now !== null && aboutPhase(now.phase).cutShort === true
  }
}
export type OneHome = ReturnType<typeof createOneHome>
