import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { cleanWorkspaceDir, profilesDir } from './folders.ts'

/**
 * The app's own folders, with the person's keys, sign-ins and chats. None of them is ever shared or lent, nor what lies in
 * one or holds one. They change with the saved places: ask each time.
 */
export function ownFolders({
  userData,
  dataDir,
  formerDir,
  running,
  saved,
}: {
  readonly userData: string
  /** This computer's usual data folder. */
  readonly dataDir: string
  /** Its former name: one that couldn't be moved still lies there. */
  readonly formerDir: string
  /** Where the local server runs. */
  readonly running: string
  /** Of the saved places on this computer. */
  readonly saved: readonly string[]
}): readonly string[] {
  const beside = [cleanWorkspaceDir(dataDir), profilesDir(dataDir)]
  return [...new Set([userData, dataDir, ...beside, formerDir, running, ...saved])]
}

/**
 * Folders by all their names: a link can lead to one, or stand in its path. Looks at disks that may not answer, so the main
 * process leaves it to another.
 */
export const byAllNames = (folders: readonly string[]): readonly string[] => [
  ...new Set(folders.flatMap((folder) => [folder, realFolder(folder)])),
]

/** One that isn't there yet will lie where its parent leads. */
function realFolder(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    const parent = dirname(folder)
    return parent === folder ? folder : join(realFolder(parent), basename(folder))
  }
}
