import { existsSync, linkSync, readFileSync, renameSync } from 'node:fs'
import type { Log } from '../../launch/launch-log.ts'
import { replaceFile } from '../../preferences/json-file.ts'
import type { EnvironmentsState } from './environments.ts'
import { noEnvironments, parseEnvironments, type Reading, serializeEnvironments } from './environments-text.ts'

/** The code of the error when the places can't be saved. */
export const ENVIRONMENTS_SAVE_FAILED = 'environments-save-failed'

export type EnvironmentsFile = ReturnType<typeof createEnvironmentsFile>

/**
 * The file of the saved places. Whatever became of it, reading gives places to start with; and what could not be
 * understood is kept under another name before anything takes its place.
 */
export function createEnvironmentsFile({ path, now = Date.now, log }: { path: string; now?: () => number; log: Log }) {
  let whole = true

  return {
    read(): EnvironmentsState {
      const reading = readFile(path)
      whole = reading.whole
      const environments = reading.state.environments.map((entry) => ({
        ...entry,
        missing: entry.kind === 'local' && !existsSync(entry.dataDir),
      }))
      return { ...reading.state, environments }
    },
    write(state: EnvironmentsState) {
      try {
        if (!whole) keepOldFile()
        replaceFile(path, serializeEnvironments(state))
      } catch (error) {
        log(`environments save failed: ${error instanceof Error ? error.message : error}`)
        const failure = new Error('Could not save server connections on this computer. Please try again.', {
          cause: error,
        })
        throw Object.assign(failure, { code: ENVIRONMENTS_SAVE_FAILED })
      }
    },
  }

  function keepOldFile() {
    const kept = `${path}.kept-${now()}`
    try {
      linkSync(path, kept)
    } catch {
      renameSync(path, kept) // Not every disk knows links.
    }
    whole = true
    log(`the saved places could not be read whole; the old file is kept as ${kept}`)
  }
}

function readFile(path: string): Reading {
  try {
    return parseEnvironments(readFileSync(path, 'utf8'))
  } catch (error) {
    return { state: noEnvironments, whole: (error as NodeJS.ErrnoException).code === 'ENOENT' }
  }
}
