import { activeEnvironment, type EnvironmentsState } from '../../ground/saved-places/environments.ts'

/** The folder on screen, when it is one of the saved ones. */
export function activeLocalDataDir(state: EnvironmentsState): string | undefined {
  const active = activeEnvironment(state)
  return active?.kind === 'local' ? active.dataDir : undefined
}

/** The folder that the local server runs on, as long as nobody moved it to another. */
export const startupEnvironmentDir = (state: EnvironmentsState, defaultDir: string): string =>
  activeLocalDataDir(state) ?? defaultDir

/** The folder to start on. One that is gone is named, and never made: the person may only have to plug in a disk. */
export function bootEnvironmentDir(state: EnvironmentsState, defaultDir: string) {
  if (!activeEnvironment(state)?.missing) return { dataDir: startupEnvironmentDir(state, defaultDir) }
  return { dataDir: defaultDir, missingDir: activeLocalDataDir(state) }
}
