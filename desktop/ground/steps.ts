import { isNoRoom } from './full-disk.ts'

/** One step of an order that matters. */
export interface Step<Given extends unknown[] = []> {
  readonly name: string
  run(...given: Given): unknown
}

/** An error in words, for a line of the log. */
export const reasonOf = (error: unknown): string =>
  isNoRoom(error) ? 'the disk is full' : (error instanceof Error && error.message) || String(error)

/** Whether something works out, for whoever needn't know why it didn't. */
export const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  )

/** Waits for all works that stand side by side, and only then fails with the first that did. */
export async function allDone(works: Iterable<unknown>): Promise<void> {
  const ended = await Promise.allSettled(works)
  for (const end of ended) if (end.status === 'rejected') throw end.reason
}

/** Runs all steps in their order, waiting for none. One that fails is logged and keeps no other from running. */
export function runSteps<Given extends unknown[]>(
  steps: readonly Step<Given>[],
  log: (line: string) => void,
  ...given: Given
) {
  for (const { name, run } of steps) {
    const failed = (error: unknown) => log(`${name}: ${reasonOf(error)}`)
    try {
      const result = run(...given)
      if (result instanceof Promise) result.catch(failed)
    } catch (error) {
      failed(error)
    }
  }
}
