import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** What the person does with mouse and keys, and what they see of windows. */
export async function person(...does: string[]): Promise<string> {
  for (let tries = 1; ; tries += 1) {
    try {
      return (await run('xdotool', does)).stdout.trim()
    } catch (error) {
      // A search breaks off if any window closes meanwhile, before anything is done.
      if (does[0] !== 'search' || tries === 20 || !/BadWindow/.test(Object(error).stderr)) throw error
    }
  }
}
export const inWindow = (title: string, ...does: string[]) => person('search', '--name', `^${title}$`, ...does)
