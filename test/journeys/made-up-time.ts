import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import { Killed, type Program, program, runAs } from './programs.ts'

/**
 * The time of a whole made-up world. It stands still until somebody lets it pass, and takes the place of this process's
 * own, so that everything in it goes by the same.
 */
interface Waiting {
  at: number
  readonly run: () => void
  readonly whose: Program | undefined
}

const START = Date.UTC(2026, 0, 5, 8)
const RealDate = Date
const { setImmediate } = globalThis
let now = START
let waiting: Waiting[] = []
/** Computers sleep one by one: their programs' timers wait for them. */
const asleep = new Set<Program>()

export function makeUpTime() {
  globalThis.Date = class extends RealDate {
    constructor(...given: [])
    constructor(...given: unknown[]) {
      super(...((given.length ? given : [Date.now()]) as []))
    }
    static override now = () => now + (program()?.clockOff?.() ?? 0)
  } as DateConstructor
  performance.now = () => now - START - (program()?.slept ?? 0)
  os.uptime = () => (now - START) / 1000
  syncBuiltinESMExports()
  Object.assign(globalThis, {
    setTimeout: (run: (...values: unknown[]) => void, ms = 0, ...values: unknown[]) => wait(() => run(...values), ms),
    clearTimeout: forget,
    setInterval(run: (...values: unknown[]) => void, ms = 1, ...values: unknown[]) {
      const timer = wait(function again() {
        timer.entry = wait(again, ms).entry
        run(...values)
      }, ms)
      return timer
    },
    clearInterval: forget,
  })
  AbortSignal.timeout = (ms) => {
    const ended = new AbortController()
    wait(() => ended.abort(new DOMException('it took too long', 'TimeoutError')), ms)
    return ended.signal
  }
}

/** It is the first morning again, and nobody waits for anything. */
export function beginAnew() {
  now = START
  waiting = []
  asleep.clear()
}

function wait(run: () => void, ms: number) {
  const whose = program()
  const entry = { at: now + Math.max(0, Number(ms) || 0), run: () => runAs(whose, run), whose }
  waiting.push(entry)
  const timer = { entry, ref: () => timer, unref: () => timer, hasRef: () => false, close: () => forget(timer) }
  return timer
}

function forget(timer?: { entry?: Waiting }) {
  const at = waiting.indexOf(timer?.entry as Waiting)
  if (at >= 0) waiting.splice(at, 1)
}

/** Lets time pass, running what falls due in order and giving everything that follows from it time to settle. */
export async function pass(ms: number) {
  const end = now + ms
  await settled()
  for (;;) {
    const next = soonest()
    if (!next || next.at > end) break
    waiting.splice(waiting.indexOf(next), 1)
    now = Math.max(now, next.at)
    if (next.whose?.alive !== false) runUnlessKilled(next)
    await settled()
  }
  now = end
}

function runUnlessKilled({ run }: Waiting) {
  try {
    run()
  } catch (error) {
    if (!(error instanceof Killed)) throw error
  }
}

function soonest(): Waiting | undefined {
  let first: Waiting | undefined
  for (const one of waiting) if (!(one.whose && asleep.has(one.whose)) && !(first && first.at <= one.at)) first = one
  return first
}

/** A sleeping computer's programs stand still until it wakes. */
export function fallAsleep(own: Program): () => void {
  const since = now
  asleep.add(own)
  return () => {
    asleep.delete(own)
    own.slept += now - since
    for (const one of waiting) if (one.whose === own) one.at += now - since
  }
}

/** A dead program waits for nothing. */
export const forgetTimersOf = (own: Program) => {
  waiting = waiting.filter(({ whose }) => whose !== own)
}

/** What may go on for ever, and is no work that somebody waits for. */
const IDLE = /^(TTYWrap|PipeWrap|Timeout|TCP\w+|SignalWrap|MessagePort|FSEvent\w*)$/

/** A file that a killed program was reading stays open, and nobody reads on. */
const LEFT_OPEN = 'FileHandleReadWrap'
const MOST_TURNS = 200

/** Settles once nothing in this process is at work. */
export async function settled() {
  for (let turns = 0; ; turns += 1) {
    await new Promise((next) => setImmediate(next))
    const working = process.getActiveResourcesInfo().filter((one) => !IDLE.test(one))
    if (working.every((one) => one === LEFT_OPEN && turns > MOST_TURNS)) return
  }
}

/** Lets time pass until something is done, and for no longer than anybody would wait. */
export async function passUntil<Done>(doing: Promise<Done>, limitMs = 600_000): Promise<Done> {
  let over = false
  const end = () => {
    over = true
  }
  doing.then(end, end)
  await settled()
  for (const until = now + limitMs; !over && now < until; ) await pass(50)
  return over ? doing : Promise.reject(new Error('it takes too long'))
}
