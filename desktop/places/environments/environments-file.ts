import { readFileSync } from 'node:fs'
import { keepOldFile, replaceFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { ENVIRONMENTS_SAVE_FAILED, type EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { parseEnvironments, serializeEnvironments } from './environments-text.ts'

export type EnvironmentsFile = ReturnType<typeof createEnvironmentsFile>

/**
 * The file of the saved places. Whatever became of it, reading gives places to start with; and what could not be
 * understood, or was changed since, is kept under another name before anything takes its place.
 */
export function createEnvironmentsFile({ path, now = Date.now, log }: { path: string; now?: () => number; log: Log }) {
  /** The file's text, once the places in memory hold all of it. */
  let known: string | undefined
  let whole = false

  return {
    /** Whether all places were read that the person saved: one that is missing is then one that they removed. */
    isWhole: () => whole,
    read(): EnvironmentsState {
      const text = textThere()
      const read = parseEnvironments(text ?? '')
      whole = read.whole
      known = whole ? text : undefined
      return read.state
    },
    write(state: EnvironmentsState) {
      const text = serializeEnvironments(state)
      try {
        const old = textThere()
        if (old !== undefined && old !== known) {
          const kept = keepOldFile(path, now())
          log(`the file of the saved places held more than the app had read; it is kept as ${kept}`)
        }
        known = old // Kept once, also when this write fails and the next one tries again.
        replaceFile(path, text)
        known = text
        whole ||= old === undefined
      } catch (error) {
        log(`environments save failed: ${reasonOf(error)}`)
        const failure = new Error('Could not save server connections on this computer. Please try again.', {
          cause: error,
        })
        throw Object.assign(failure, { code: ENVIRONMENTS_SAVE_FAILED })
      }
    },
  }

  /** Nothing when there is no file; no text when it can't be read. */
  function textThere(): string | undefined {
    try {
      return readFileSync(path, 'utf8')
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : ''
    }
  }
}
