import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { BootPlaces } from '../../app/launch/boot-places.ts'
import { folderThere } from '../../ground/folder-there.ts'
import type { Log } from '../../ground/log.ts'
import { folderKey } from '../../ground/saved-places/cleaning.ts'
import {
  activeEnvironment,
  type EnvironmentsState,
  isRemote,
  LOCAL_ID,
} from '../../ground/saved-places/environments.ts'
import { reasonOf, runSteps, type Step } from '../../ground/steps.ts'
import { withActive } from './edits.ts'
import type { EnvironmentsFile } from './environments-file.ts'

/** The person's places as they are now, and the one way to change them. The file is read once, when first asked for. */
export interface SavedPlaces extends BootPlaces {
  current(): EnvironmentsState
  /** Whether a place that isn't among them was removed by the person, and not lost with a broken file. */
  isWhole(): boolean
  /** Fails when the places can't be saved; then nothing has changed. */
  persistEnvironments(next: EnvironmentsState): void
}

export function createSavedPlaces({
  file,
  homeFolder,
  afterChange,
  log,
}: {
  file: EnvironmentsFile
  /** The person's, where the folders lie that the app made. */
  homeFolder: string
  /** What follows the places, in order. A failure there can't undo what is saved. */
  afterChange: readonly Step[]
  log: Log
}): SavedPlaces {
  let held: EnvironmentsState | undefined

  const current = () => {
    held ??= inHomeNow(file.read(), homeFolder)
    return held
  }
  const persistEnvironments = (next: EnvironmentsState) => {
    file.write(next)
    held = next
    runSteps(afterChange, log)
  }

  return {
    current,
    isWhole() {
      current()
      return file.isWhole()
    },
    persistEnvironments,
    async bootFolder(defaultDir) {
      const active = activeEnvironment(current())
      if (active?.kind !== 'local') return { dataDir: defaultDir }
      const { dataDir } = active
      return (await folderThere(dataDir)) ? { dataDir } : { dataDir: defaultDir, missingDir: dataDir }
    },
    stayHere() {
      held = withActive(current(), LOCAL_ID)
      try {
        persistEnvironments(held)
      } catch (error) {
        log(`this computer not saved as the place on screen (${reasonOf(error)})`)
      }
    },
  }
}

/**
 * The person's home has another path once their user has a new name, or on a new computer. The folders that the app made
 * there went along, and the file still names the former path.
 */
function inHomeNow(state: EnvironmentsState, homeFolder: string): EnvironmentsState {
  const taken = new Set(state.environments.map((entry) => (isRemote(entry) ? '' : folderKey(entry.dataDir))))
  const environments = state.environments.map((entry) => {
    if (isRemote(entry) || !basename(entry.dataDir).startsWith('.marlzelk-')) return entry
    const dataDir = join(homeFolder, basename(entry.dataDir))
    // This home is asked first: the other folder may lie on a disk that doesn't answer.
    if (taken.has(folderKey(dataDir)) || !existsSync(dataDir) || existsSync(entry.dataDir)) return entry
    taken.add(folderKey(dataDir))
    return { ...entry, dataDir }
  })
  return { ...state, environments }
}
