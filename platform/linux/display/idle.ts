import type { Display } from './display.ts'

interface SyncExtension {
  readonly TestType: { readonly PositiveTransition: number; readonly NegativeTransition: number }
  ListSystemCounters(done: Done<{ counter: number; name: string }[]>): void
  QueryCounter(counter: number, done: Done<number>): void
  CreateAlarm(id: number, values: { counter: number; value: number; testType: number; delta: number; events: 1 }): void
}
type Done<Answer> = (error: Error | null, answer: Answer) => unknown

/** In milliseconds: a person who paused for less is busy. */
const pause = 1000

/**
 * Answers how many seconds ago the person last touched anything, in any app; undefined where the server can't tell.
 * The server says when a pause begins and ends, so that asking costs nothing.
 */
export async function watchIdle({
  display,
  now = () => performance.now(),
}: {
  display: Display
  now?: () => number
}): Promise<() => number | undefined> {
  const sync = await display.extension<SyncExtension>('sync')
  const counters = sync
    ? await display.ask<{ counter: number; name: string }[]>((done) => sync.ListSystemCounters(done))
    : []
  const counter = counters.find(({ name }) => name === 'IDLETIME')?.counter
  if (!sync || !counter) return () => undefined

  const [begins, ends] = [display.X.AllocID(), display.X.AllocID()]
  const { PositiveTransition, NegativeTransition } = sync.TestType
  let lastInput: number | undefined
  display.onAny(({ name, alarm, counterValue }) => {
    if (name !== 'AlarmNotify') return
    if (alarm === begins) lastInput = now() - counterValue
    if (alarm === ends) lastInput = undefined
  })
  sync.CreateAlarm(begins, { counter, value: pause, testType: PositiveTransition, delta: 0, events: 1 })
  sync.CreateAlarm(ends, { counter, value: pause, testType: NegativeTransition, delta: 0, events: 1 })
  const idle = await display.ask<number>((done) => sync.QueryCounter(counter, done))
  if (idle >= pause) lastInput = now() - idle
  return () => (lastInput === undefined ? 0 : Math.floor((now() - lastInput) / 1000))
}
