import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]

interface PhaseFacts {
  /** What is dated. Going back from the freeze to the wait, because work is under way, begins no new stage. */
  readonly stage: 'copy' | 'wait' | 'final' | 'check' | 'switch' | 'done' | 'keeping' | 'home-again' | 'back'
  /** What the move's line says. */
  readonly shows: 'copy' | 'wait' | 'finishing' | 'done' | 'keeping' | 'home-again' | 'back'
  /** This computer has stopped for a pass, and goes on if that fails. */
  readonly frozen?: true
  /** The bots' home is where they moved. */
  readonly away?: true
  /** The move needs its session there. */
  readonly moving?: true
  /** A restart of the app would interrupt it. */
  readonly cutShort?: true
  /** No try is put off for longer. */
  readonly longestWait?: number
}

/** Where the one move can stand, from this computer to its new home and back again. */
export const PHASES = {
  /** Everything goes while this computer stays usable. A try that failed waits here too. */
  copy: { stage: 'copy', shows: 'copy', moving: true, longestWait: HOUR },
  /** For a quiet moment. */
  wait: { stage: 'wait', shows: 'wait', moving: true, cutShort: true },
  /** This computer is being asked to stop. */
  freeze: { stage: 'wait', shows: 'finishing', frozen: true, moving: true, cutShort: true },
  /** The last changes go. */
  final: { stage: 'final', shows: 'finishing', frozen: true, moving: true, cutShort: true },
  check: { stage: 'check', shows: 'finishing', frozen: true, moving: true, cutShort: true },
  /** What was on here is switched on there. From here on the move only goes forward. */
  switch: { stage: 'switch', shows: 'finishing', away: true, moving: true, cutShort: true, longestWait: 2 * MINUTE },
  done: { stage: 'done', shows: 'done', away: true, longestWait: HOUR },
  /** The person keeps the bots here: they are on their way back. */
  keeping: { stage: 'keeping', shows: 'keeping', away: true, longestWait: 6 * HOUR },
  /** Their home ended. What was done there still comes. */
  'home-again': { stage: 'home-again', shows: 'home-again', longestWait: 6 * HOUR },
  /** They are here again. */
  back: { stage: 'back', shows: 'back' },
} as const satisfies Record<string, PhaseFacts>
export type Phase = keyof typeof PHASES

export const aboutPhase = (phase: Phase): PhaseFacts => PHASES[phase]

const started = cleaner(v.object({ v: v.literal(1), phase: v.picklist(Object.keys(PHASES) as Phase[]) }))
/** Where a move's journal says that it stands, for those who needn't know more; nothing before there is a move. */
export const phaseIn = (journal: unknown): Phase | undefined => started(journal)?.phase
/** The move decides where all bots live: it is under way, or they live where it took them. */
export const decidesHome = (phase: Phase | undefined) => phase !== undefined && phase !== 'back'
const resting = cleaner(
  v.object({
    phase: v.literal('copy'),
    nothingSent: v.literal(true),
    paused: v.optional(v.unknown()),
    retryAt: v.optional(v.number()),
  }),
)
/** It waits for its first pass to begin: until then no bot has a copy there, and single ones may go elsewhere. */
export function onlyWaits(journal: unknown, now: number): boolean {
  const { paused, retryAt = 0 } = resting(journal) ?? {}
  return paused === true || retryAt > now
}
const going = cleaner(v.object({ cloud: v.object({ account: v.string() }), paused: v.optional(v.unknown()) }))
/** An account's bots are on their way: their new home doesn't have all that is theirs yet, or hasn't switched it on. */
export function isOnTheWay(journal: unknown, account: string | undefined): boolean {
  const [phase, about] = [phaseIn(journal), going(journal)]
  if (!phase || !about || about.paused || about.cloud.account !== account) return false
  return aboutPhase(phase).moving === true
}
