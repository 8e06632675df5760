import type { Life } from '../../../platform/life.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { runSteps, type Step } from '../../ground/steps.ts'

/** No quit waits longer, whatever hangs. The server has the longest time of its own, 9.5 s. */
const LONGEST_MS = 10_000

/** Something with a life of its own that a quit waits for, at most until its limit. */
interface Stop extends Step {
  readonly limitMs?: number
}

interface ShutdownPlan {
  /** While windows still count as the person's own. */
  readonly before: readonly Step[]
  /** Everything that the app closes; runs at each request to quit, so each must bear a second time. */
  readonly closers: readonly Step[]
  /** Begun in this order, waited for side by side. */
  readonly stops: readonly Stop[]
  /** Just before the process ends: only what needs no waiting. */
  readonly lastStage: readonly Step[]
}

/**
 * Ends the app in one order, whatever asks it to. The first request is held back until everything has stopped; then the
 * quit goes on by itself.
 */
export function installShutdown({
  life,
  plan,
  begin,
  log,
  clock = realClock,
}: {
  life: Life
  plan: ShutdownPlan
  /** From now on nothing new begins. */
  begin: () => void
  log: Log
  clock?: Clock
}) {
  let stopping = false
  let stopped = false

  life.on('quit', ({ hold }) => {
    runSteps(plan.before, log)
    begin()
    runSteps(plan.closers, log)
    if (stopped) return
    hold()
    if (stopping) return
    stopping = true
    void stopAll().then(() => {
      stopped = true
      life.quit()
    })
  })
  life.on('last-stage', () => runSteps(plan.lastStage, log))

  async function stopAll() {
    await Promise.all(plan.stops.map(stopInTime))
  }

  async function stopInTime({ name, run, limitMs = LONGEST_MS }: Stop) {
    const ended = Promise.try(run).catch((error) => log(`${name}: ${error.message}`))
    await Promise.race([ended, wait(clock, limitMs)])
  }
}

/** The first signal asks to quit like the person does; a second one of its kind ends the process at once. */
export function quitOnSignals(life: Life, signals: NodeJS.EventEmitter = process) {
  let asked = false
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    signals.once(signal, () => {
      if (!asked) life.quit()
      asked = true
    })
  }
}
