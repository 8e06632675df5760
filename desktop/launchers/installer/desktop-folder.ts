import { stat } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import type { Run } from './launcher-system.ts'

/**
 * Finds the person's Desktop, anew each time: it can be moved, and macOS asks the person before an app may look at it. None
 * where the folder isn't there, or is the whole home folder.
 */
export const createDesktopFolder =
  ({
    platform,
    home,
    named,
    run,
  }: {
    platform: NodeJS.Platform
    home: string
    /** As macOS and Windows name it; it may lie in a folder that is kept in step with others. */
    named: () => string | undefined
    run: Run
  }) =>
  async (): Promise<string | undefined> => {
    const folder = platform === 'linux' ? ((await askSystem()) ?? join(home, 'Desktop')) : named()
    if (!folder || !isElsewhere(folder)) return undefined
    const found = await stat(folder).catch(() => undefined)
    return found?.isDirectory() ? resolve(folder) : undefined

    async function askSystem() {
      const answer = (await run('xdg-user-dir', ['DESKTOP']).catch(() => '')).trim()
      // Where none is set, it answers the home folder.
      return !/[\r\n]/.test(answer) && isElsewhere(answer) ? answer : undefined
    }

    function isElsewhere(path: string) {
      return isAbsolute(path) && resolve(path) !== resolve(home)
    }
  }
