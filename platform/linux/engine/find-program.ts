import { accessSync, constants, statSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'

const programs = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

/** The browser on the path that can draw the pages. */
export function findProgram(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return programs.flatMap((name) => folders.map((folder) => join(folder, name))).find(runs)
}

function runs(path: string) {
  try {
    accessSync(path, constants.X_OK)
    // Somebody may have unpacked a browser into a folder of this name.
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Whether it runs the app's extension. The maker's own browser takes none that it is only told of. */
export const takesExtensions = (program = findProgram()) => !basename(program ?? '').startsWith('google-chrome')
