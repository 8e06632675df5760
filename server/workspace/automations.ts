import { type Clock, createTrustedTime, DOUBTED_MS } from '../clock.ts'
import { FULL_DISK_MS, type Store } from './store.ts'

/** From one run to the next. */
export const SHORTEST_MS = 1000
/** Clocks of two places may be hours apart. */
const APART_MS = 24 * 3_600_000
/** Until the next look whether another place may still run them. */
const RESTS_MS = 30_000

export type AutomationKind = 'routine' | 'call' | 'webhook' | 'app-event'

export interface Automation {
  /** Its kind and its own id, such as "routine:r1". */
  readonly id: string
  readonly botId: string
  readonly enabled: boolean
  readonly changedAt: number
  readonly title: string
  /** What the bot is told at each run. */
  readonly prompt: string
  /** Milliseconds from one run to the next. Only routines and calls have one. */
  readonly every?: number
  /** Counted from here, so that the same routine falls due at the same moments wherever it lives. */
  readonly from?: number
  readonly nextRunAt?: number
  /** Somebody who is no owner here wrote it. */
  readonly confined?: true
}

export interface Run {
  readonly id: string
  readonly due: number
  readonly startedAt: number
  readonly endedAt?: number
  readonly outcome?: 'done' | 'failed'
}

/** What bots do by themselves, and a line for each time they did it. */
export function createAutomations({
  store,
  clock,
  newId,
  rests = () => false,
  start,
}: {
  store: Store
  clock: Clock
  newId(): string
  /** Another place may run them by now. */
  rests?: () => boolean
  /** Has the bot do it. What it writes is kept together with the run, or not at all. */
  start(automation: Automation, run: Run): void
}) {
  const automations = store.records<Automation>('automation')
  const runs = (id: string) => store.line<Run>(`runs:${id}`)
  /** By which they fall due. */
  const time = createTrustedTime(clock)
  let callOff = () => {}
  let running = false

  const automation = {
    get: automations.get,
    all: automations.all,
    runs: (id: string, count: number) => runs(id).newest(count),
    /** Those that are over: the others change still, and move once they don't. */
    pastRuns: (id: string, count: number) => automation.runs(id, count).filter(({ endedAt }) => endedAt),
    add(kind: AutomationKind, { id = newId(), ...given }: Omit<Automation, 'id' | 'changedAt'> & { id?: string }) {
      const known = automations.get(`${kind}:${id}`)
      if (known) return known
      const added = { ...given, id: `${kind}:${id}`, changedAt: clock.now() }
      automations.put({ ...added, ...next(added) })
      plan()
      return automations.get(added.id) as Automation
    },
    turn(id: string, enabled: boolean) {
      const known = automations.get(id)
      const changed =
        known &&
        automations.change(id, {
          enabled,
          changedAt: clock.now(),
          nextRunAt: undefined,
          ...next({ ...known, enabled }),
        })
      plan()
      return changed
    },
    /**
     * Takes over what a bot did at another place, with the runs of both. It starts switched off: whoever moves the bot
     * turns it on once the other place has stopped.
     */
    take({ nextRunAt: _, ...given }: Automation, ran: readonly Run[] = []) {
      const enabled = automations.get(given.id)?.enabled ?? false
      store.atOnce(() => {
        automations.put({ ...given, enabled, ...next({ ...given, enabled }) })
        for (const run of ran) runs(given.id).add(run)
      })
      plan()
    },
    turnAllOff: () =>
      store.atOnce(() => {
        for (const { id, enabled, nextRunAt } of automations.all())
          if (enabled || nextRunAt !== undefined) automation.turn(id, false)
      }),
    /** Switches off all that one bot does by itself. Answers what was on. */
    turnOff(botId: string): readonly string[] {
      const on = automations.all().filter((one) => one.botId === botId && one.enabled)
      for (const { id } of on) automation.turn(id, false)
      return on.map(({ id }) => id)
    },
    remove(id: string) {
      const removed = automations.remove(id)
      plan()
      return removed
    },
    /** When each runs next. */
    progress: () =>
      Object.fromEntries(automations.all().flatMap(({ id, nextRunAt }) => (nextRunAt ? [[id, nextRunAt]] : []))),
    /** When the next of them runs here. Nothing while all rest. */
    nextRun(): number | undefined {
      const due = running ? Object.values(automation.progress()) : []
      return due.length ? Math.min(...due) : undefined
    },
    /** Another place runs what falls due until then. */
    leave(ids: readonly string[], until: number) {
      for (const one of automations.all())
        if (ids.includes(one.id) && one.nextRunAt && one.nextRunAt <= until)
          automations.change(one.id, next(one, until))
    },
    /** Nothing that fell due until now runs here any more. */
    skip: () => automation.leave(Object.keys(automation.progress()), time.now()),
    /** They ran at another place, and go on from where they were there. */
    goOnFrom(progress: Readonly<Record<string, number>>) {
      for (const { id, nextRunAt } of automations.all())
        if (nextRunAt && progress[id] && progress[id] !== nextRunAt) automations.change(id, { nextRunAt: progress[id] })
      plan()
    },
    ended(id: string, runId: string, outcome: 'done' | 'failed') {
      const run = runs(id).get(runId)
      if (run && !run.endedAt) runs(id).replace({ ...run, endedAt: clock.now(), outcome })
    },
    /** Runs what is due, now and from now on. What fell due while nobody was here runs once. */
    begin() {
      running = true
      plan()
    },
    rest() {
      running = false
      callOff()
    },
  }
  return automation

  function plan() {
    callOff()
    if (!running) return
    // By a clock that was a month ahead, it would be a month until they run again.
    const latest = time.now() + APART_MS
    const astray = automations.all().filter(({ nextRunAt = 0, every = 0 }) => nextRunAt > latest + every)
    store.fits(() => {
      for (const one of astray) automations.change(one.id, next(one))
    })
    const due = automations.all().flatMap(({ nextRunAt }) => nextRunAt ?? [])
    const wait = Math.min(Math.max(0, Math.min(...due) - time.now()), DOUBTED_MS)
    if (due.length) callOff = clock.after(wait, runDue)
  }

  function runDue() {
    if (rests()) {
      callOff = clock.after(RESTS_MS, runDue)
      return
    }
    for (const one of automations.all()) {
      if (one.nextRunAt === undefined || one.nextRunAt > time.now()) continue
      const run: Run = { id: newId(), due: one.nextRunAt, startedAt: clock.now() }
      const kept = store.fits(() => {
        runs(one.id).add(run)
        automations.change(one.id, next(one))
        start(one, run)
      })
      if (!kept) {
        callOff = clock.after(FULL_DISK_MS, runDue)
        return
      }
    }
    plan()
  }

  function next({ enabled, every, from = 0 }: Pick<Automation, 'enabled' | 'every' | 'from'>, after = time.now()) {
    if (!enabled || !every) return {}
    return { nextRunAt: from + (Math.floor((after - from) / every) + 1) * every }
  }
}
export type Automations = ReturnType<typeof createAutomations>
