import { stat } from 'node:fs/promises'
import { type Clock, realClock, wait } from './clock.ts'

const LIMIT_MS = 3_000

/**
 * Whether something is at a path, for folders that may lie on a network disk. One that doesn't answer counts as away;
 * asked without this, it would hold up the whole app.
 */
export const folderThere = (
  path: string,
  { look = stat, clock = realClock }: { look?: (path: string) => Promise<unknown>; clock?: Clock } = {},
): Promise<boolean> =>
  Promise.race([
    look(path).then(
      () => true,
      () => false,
    ),
    wait(clock, LIMIT_MS).then(() => false),
  ])
