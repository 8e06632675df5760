import { createTurns } from '../ground/turns.ts'

/** My Cloud's ids of folders; none for all. */
export type Some = ReadonlySet<string> | undefined

/** One pass at a time, and one that waits: whatever is asked for meanwhile becomes part of that. */
export function createPasses(run: (only: Some) => Promise<unknown>) {
  const { inTurn } = createTurns()
  let waiting: { only: Some; readonly done: Promise<unknown> } | undefined

  return (only?: Iterable<string>): Promise<unknown> => {
    const asked = only && new Set(only)
    if (waiting) {
      waiting.only = waiting.only && asked && new Set([...waiting.only, ...asked])
      return waiting.done
    }
    waiting = { only: asked, done: inTurn(begin) }
    return waiting.done
  }

  function begin() {
    const only = waiting?.only
    waiting = undefined
    return run(only)
  }
}
