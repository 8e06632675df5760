/**
 * Pages share processes, and a page that stands still answers the engine all the same. What is meant for bridges waits
 * until every page goes on, so that nothing runs in the middle of a page's call.
 */
export interface Standstill {
  during(stop: () => Promise<void>): void
  after(run: () => void): void
}

export function createStandstill(): Standstill {
  const waiting: (() => void)[] = []
  let stops = 0
  return {
    async during(stop) {
      stops += 1
      await stop()
      stops -= 1
      if (stops === 0) for (const run of waiting.splice(0)) run()
    },
    after(run) {
      if (stops === 0) run()
      else waiting.push(run)
    },
  }
}
