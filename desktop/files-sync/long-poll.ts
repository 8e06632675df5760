import type { CloudPowerGate } from '../cloud/clouds/power-gate.ts'
import { stepAfter } from '../ground/backoff.ts'
import type { Clock } from '../ground/clock.ts'
import type { SyncClient } from './sync-client.ts'

const LONG_POLL_MS = 60_000
const BACKOFF_MS = [1_000, 3_000, 8_000, 15_000, 30_000]
/** Each change is an answer, and thousands can come in a row. */
const APART_MS = 1_000

/**
 * Hears from My Cloud in which folders something changed, for as long as nobody ends it. Answers how to have it ask at once
 * where it waits to ask again.
 */
export function listenToChanges({
  client,
  power,
  pass,
  asleep,
  clock,
  over,
}: {
  /** None while there is no Cloud. Whoever brings one has it ask at once. */
  readonly client: () => Pick<SyncClient, 'changes'> | undefined
  readonly power: Pick<CloudPowerGate, 'asleep' | 'wait' | 'signal'>
  readonly pass: (only?: readonly string[]) => unknown
  readonly asleep: () => void
  readonly clock: Clock
  readonly over: AbortSignal
}): () => void {
  let goOn = () => {}
  void listen()
  return () => goOn()

  async function listen() {
    let cursor = 0
    let failures = 0
    while (!over.aborted) {
      if (power.asleep()) {
        asleep()
        await power.wait(over)
        if (!over.aborted) pass()
        continue
      }
      const cloud = client()
      if (!cloud) {
        await pause(Number.POSITIVE_INFINITY)
        continue
      }
      const begun = clock.now()
      try {
        const answer = await cloud.changes(cursor, LONG_POLL_MS, AbortSignal.any([over, power.signal()]))
        // Anything can have changed while nobody heard of it. The first answer only says where to begin.
        if (failures > 0) pass()
        else if (cursor !== 0 && answer.folderIds.length > 0) pass(answer.folderIds)
        failures = 0
        cursor = answer.cursor
        await pause(APART_MS - (clock.now() - begun))
      } catch {
        if (over.aborted || power.asleep()) continue
        failures += 1
        await pause(stepAfter(failures, BACKOFF_MS))
      }
    }
  }

  function pause(ms: number) {
    if (ms <= 0 || over.aborted) return undefined
    return new Promise<void>((done) => {
      const end = () => {
        callOff()
        over.removeEventListener('abort', end)
        done()
      }
      const callOff = Number.isFinite(ms) ? clock.after(ms, end) : () => {}
      over.addEventListener('abort', end)
      goOn = end
    })
  }
}
