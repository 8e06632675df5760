import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { type Clock, realClock, wait } from './clock.ts'

const LIMIT_MS = 3_000

/**
 * Whether something is at a path, for folders that may lie on a network disk. One that doesn't answer counts as away;
 * asked without this, it would hold up the whole app.
 */
export const folderThere = (
  path: string,
  { look = lookApart, clock = realClock }: { look?: (path: string) => Promise<boolean>; clock?: Clock } = {},
): Promise<boolean> => Promise.race([look(path), wait(clock, LIMIT_MS).then(() => false)])

/** In a process of its own: while one of our threads waits for a dead disk, the app can't end. */
function lookApart(path: string): Promise<boolean> {
  return new Promise((done) => {
    execFile('test', ['-e', path], { timeout: LIMIT_MS, killSignal: 'SIGKILL' }, (error) =>
      done(error?.code === 'ENOENT' ? existsSync(path) : !error),
    ).unref()
  })
}
