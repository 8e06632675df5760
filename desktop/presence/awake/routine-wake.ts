import * as v from 'valibot'
import type { Power } from '../../../platform/power.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { jsonFile, replaceFile } from '../../ground/json-file.ts'
import type { OwnHold } from './awake-hold.ts'

const LOOK_MS = 60_000
/** The furthest from 1970 that a date can be. */
const LAST_MS = 8_640_000_000_000_000

/** What the server says while a routine runs or is due; all else means none. */
const due = cleaner(
  v.object({
    hold: v.literal(true),
    reason: v.optional(v.unknown()),
    at: lenient(v.pipe(v.number(), v.minValue(-LAST_MS), v.maxValue(LAST_MS))),
  }),
)

interface Decision {
  readonly hold: boolean
  readonly reason: 'off' | 'battery' | 'idle' | 'due' | 'running' | 'stopped'
  /** When the routine falls due. */
  readonly at: number | null
}

/** Keeps the computer awake while a routine of its bots runs or is due: asleep, it would run none. */
export function createRoutineWake({
  file,
  askServer,
  power,
  hold,
  clock = realClock,
}: {
  /** The person's choice, read anew each time. */
  file: string
  /** What the server says; nothing when it can't be asked. */
  askServer: () => Promise<unknown>
  power: Pick<Power, 'onBattery' | 'supplyKnown' | 'on'>
  hold: OwnHold
  clock?: Clock
}) {
  let last: Decision = { hold: false, reason: 'idle', at: null }
  /** Changes with each stop: what was asked before it decides nothing after it. */
  let turn = 0
  let ends: readonly (() => void)[] = []
  let callOff = () => {}

  const wake = {
    start() {
      if (ends.length) return
      ends = [power.on('mains', wake.look), power.on('battery', wake.look), () => callOff()]
      lookOn()
    },
    stop() {
      turn += 1
      for (const end of ends) end()
      ends = []
      apply({ hold: false, reason: 'stopped', at: null })
    },
    /** Asks the server now, and answers how things stand then. */
    async look() {
      const asked = turn
      const [said] = await Promise.all([askServer().catch(() => undefined), power.supplyKnown()])
      if (asked === turn) apply(decide(said))
      return { ...last, keepAwake: isWanted(), onBattery: power.onBattery() }
    },
    /** What can't be saved leaves the choice as it was. */
    choose(keepAwake: boolean) {
      try {
        replaceFile(file, JSON.stringify({ keepAwake }, undefined, 2))
      } catch {}
      return wake.look()
    },
  }
  return wake

  function lookOn() {
    callOff = clock.after(LOOK_MS, lookOn)
    void wake.look()
  }

  function decide(said: unknown): Decision {
    const none = { hold: false, at: null }
    if (!isWanted()) return { ...none, reason: 'off' }
    if (power.onBattery()) return { ...none, reason: 'battery' }
    const routine = due(said)
    if (!routine) return { ...none, reason: 'idle' }
    return { hold: true, reason: routine.reason === 'running' ? 'running' : 'due', at: routine.at ?? null }
  }

  function apply(decision: Decision) {
    const { reason, at } = decision
    const when = at ? ` at ${new Date(at).toISOString()}` : ''
    hold.follow(
      decision.hold,
      decision.hold ? `routine wake: requested an awake hold (${reason}${when})` : `routine wake: released (${reason})`,
    )
    last = decision
  }

  function isWanted(): boolean {
    try {
      return Object(jsonFile(file).read()).keepAwake !== false
    } catch {
      return true
    }
  }
}
